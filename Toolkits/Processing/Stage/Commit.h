// The second half of a change: what is left to do once everything that can fail has been done.
//
// A function object that is called at most once. Unlike a std::function, it can own what it is going to install.
// An empty one does nothing.
#pragma once

#include <memory>
#include <utility>

namespace NmToolkit {

class CmCommit {
public:
    CmCommit() = default;
    template <class Work>
    CmCommit(Work work) : mWork(std::make_unique<CmWork<Work>>(std::move(work))) {}

    void operator()() {
        if (mWork) mWork->Run();
    }

private:
    struct ImWork {
        virtual ~ImWork() = default;
        virtual void Run() = 0;
    };
    template <class Work>
    struct CmWork : ImWork {
        explicit CmWork(Work work) : mWork(std::move(work)) {}
        void Run() override { mWork(); }
        Work mWork;
    };

    std::unique_ptr<ImWork> mWork;
};

}  // namespace NmToolkit
