// Compares time stamps, the conversion of numbers, Base64, MD5 and bit fields with the C library, boost and OpenSSL.
#include <openssl/evp.h>
#include <time.h>

#include <algorithm>
#include <boost/lexical_cast.hpp>
#include <chrono>
#include <cstdio>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "Primitives/BitStream/BitWriter.h"
#include "Primitives/BitStream/MemoryStreams.h"
#include "Primitives/Common/Base64.h"
#include "Primitives/Common/MD5.h"
#include "Primitives/Common/ValueText.h"
#include "Primitives/TimeStamp/TimeStamp.h"
#include "benchmarks/Compare.h"

using NmMeasure::Compare;
using NmMeasure::Keep;
using NmMeasure::Repeat;
using NmMeasure::Times;
using NmTimeStamp::CmTimeStamp;

namespace {

// The same work on eight threads at once.
constexpr int ThreadCount = 8, TimesPerThread = 20000;
// Makes a callable that runs 20000 rounds on each of 8 threads, 160000 in all, the count that
// MeasureClock gives to Compare. Starting and joining the threads is part of the measured work.
template <class Work>
auto OnThreads(Work work) {
    return [work] {
        std::vector<std::thread> threads;
        for (int i = 0; i < ThreadCount; ++i)
            threads.emplace_back([work]() mutable {
                for (int n = 0; n < TimesPerThread; ++n) work();
            });
        for (std::thread& thread : threads) thread.join();
    };
}

void MeasureClock() {
    CmTimeStamp stamp;
    const auto now = [] { Keep(std::chrono::system_clock::now()); };
    Compare("current time", Times, Repeat([&] {
                stamp.SetCurrentTime();
                Keep(stamp);
            }),
            "std::chrono::system_clock", Repeat(now));
    // Static, so that the lambdas below need no capture: OnThreads copies the work for each
    // thread, and the copies must share one mutex and one time.
    static std::mutex mutex;
    static std::chrono::system_clock::time_point latest;
    Compare("current time, 8 threads", ThreadCount * TimesPerThread, OnThreads([] {
                CmTimeStamp own;
                own.SetCurrentTime();
                Keep(own);
            }),
            "the latest time under a std::mutex", OnThreads([] {
                const std::lock_guard lock(mutex);
                // Reading, comparing and storing must happen under one lock. With std::max the
                // shared time never goes back, even if the system clock is set back.
                latest = std::max(latest, std::chrono::system_clock::now());
                Keep(latest);
            }));
}

void MeasureLocalTime() {
    const CmTimeStamp stamp(std::int64_t{1631875019123});
    // The same moment as the stamp above without its 123 milliseconds, 12:36:59 in Copenhagen, so
    // both sides convert equal times.
    const time_t seconds = 1631875019;
    const auto local = [&] {
        tm fields;
        localtime_r(&seconds, &fields);
        Keep(fields.tm_hour);
    };
    Compare("local hour", Times, Repeat([&] { Keep(stamp.GetHour(false)); }), "localtime_r", Repeat(local));
    Compare("offset from UTC", Times, Repeat([&] { Keep(stamp.GetOffset()); }), "localtime_r", Repeat(local));
    Compare("RFC 3339, writing", Times, Repeat([&] { Keep(stamp.GetAsRFC3339String(true).data()); }),
            "localtime_r, snprintf", Repeat([&] {
                tm f;
                localtime_r(&seconds, &f);
                char text[64];
                // tm_year counts from 1900 and tm_mon from 0. The offset of 7200 seconds gives
                // 7200 / 3600 = 2, written +02 because of the forced sign and the width of 3, and
                // 7200 / 60 % 60 = 0, written 00.
                std::snprintf(text, sizeof text, "%04d-%02d-%02dT%02d:%02d:%02d.%03d%+03ld:%02ld", f.tm_year + 1900,
                              f.tm_mon + 1, f.tm_mday, f.tm_hour, f.tm_min, f.tm_sec, 123, f.tm_gmtoff / 3600,
                              f.tm_gmtoff / 60 % 60);
                Keep(std::string(text).data());
            }));
    const std::string pattern = "YYYY'-'MM'-'DD' 'HH':'mm':'SS'.'fffZ";
    Compare("time text of the log", Times, Repeat([&] { Keep(stamp.GetAsFormattedString(pattern, false).data()); }),
            "localtime_r, strftime", Repeat([&] {
                tm fields;
                localtime_r(&seconds, &fields);
                char text[64];
                std::size_t length = std::strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &fields);
                // strftime knows no milliseconds, so the text is put together in three steps, with
                // length marking where the next one goes: 19 characters of date and time, 4 for
                // .123, then 5 for +0200, which fit into the 64.
                length += static_cast<std::size_t>(std::snprintf(text + length, 8, ".%03d", 123));
                std::strftime(text + length, sizeof text - length, "%z", &fields);
                Keep(std::string(text).data());
            }));
    const std::string text = "2021-09-17T10:36:59.123+02:00";
    Compare("RFC 3339, reading", Times, Repeat([&] {
                CmTimeStamp read;
                read.SetFromRFC3339String(text);
                Keep(read);
            }),
            "sscanf, timegm", Repeat([&] {
                tm f{};
                int milliseconds = 0, hours = 0, minutes = 0;
                // The widths part the digits that have no separator: from 123+02:00, %3d takes 123
                // and the next %3d takes +02, sign included.
                std::sscanf(text.c_str(), "%4d-%2d-%2dT%2d:%2d:%2d.%3d%3d:%2d", &f.tm_year, &f.tm_mon, &f.tm_mday,
                            &f.tm_hour, &f.tm_min, &f.tm_sec, &milliseconds, &hours, &minutes);
                f.tm_year -= 1900;
                f.tm_mon -= 1;
                // timegm reads the fields as UTC, so the offset is subtracted: 10:36:59 gives
                // 1631875019, less 7200 is 1631867819, and with the milliseconds 1631867819123.
                Keep((timegm(&f) - hours * 3600 - minutes * 60) * 1000 + milliseconds);
            }));
}

void MeasureTexts() {
    const std::string number = "-1234567";
    Compare("number from text", Times, Repeat([&] {
                int value = 0;
                Keep(NmCommon::FromString(value, number));
                Keep(value);
            }),
            "boost::lexical_cast", Repeat([&] { Keep(boost::lexical_cast<int>(number)); }));

    std::string data(1 << 20, 0);
    // A multiplicative scramble that gives the same bytes in each run. The cast keeps bits 24 to
    // 31 of the product: 1 gives 0x9E3779B1 and so 0x9E, 2 gives 0x13C6EF362 and so 0x3C.
    for (std::size_t i = 0; i < data.size(); ++i) data[i] = static_cast<char>(i * 2654435761u >> 24);
    const std::string text = NmCommon::CmBase64::Encode(data);
    const double bytes = static_cast<double>(data.size());
    Compare(
        "Base64, writing a byte", bytes, [&] { Keep(NmCommon::CmBase64::Encode(data).data()); }, "EVP_EncodeBlock",
        [&] {
            // EVP_EncodeBlock also writes a terminating zero, hence the extra character.
            std::string out(text.size() + 1, 0);
            EVP_EncodeBlock(reinterpret_cast<unsigned char*>(out.data()),
                            reinterpret_cast<const unsigned char*>(data.data()), static_cast<int>(data.size()));
            Keep(out.data());
        });
    Compare(
        "Base64, reading a byte", bytes, [&] { Keep(NmCommon::CmBase64::Decode(text).data()); }, "EVP_DecodeBlock",
        [&] {
            // Four characters become three bytes, and EVP_DecodeBlock writes bytes for the padding
            // too: 1398104 characters for 1 MiB yield 1048578 bytes, two more than the data.
            std::string out(text.size() / 4 * 3, 0);
            EVP_DecodeBlock(reinterpret_cast<unsigned char*>(out.data()),
                            reinterpret_cast<const unsigned char*>(text.data()), static_cast<int>(text.size()));
            Keep(out.data());
        });
    Compare(
        "MD5, a byte", bytes,
        [&] {
            NmCommon::CmMD5 md5;
            md5.Update(reinterpret_cast<const std::uint8_t*>(data.data()), static_cast<std::uint32_t>(data.size()));
            Keep(md5.GetHexDigest().data());
        },
        "EVP_md5",
        [&] {
            unsigned char digest[EVP_MAX_MD_SIZE];
            EVP_Digest(data.data(), data.size(), digest, nullptr, EVP_md5(), nullptr);
            Keep(digest);
        });
}

void MeasureBits() {
    std::vector<std::uint8_t> ours, peers;
    // A value takes 4 bytes. Reserving here and only clearing in the lambdas, which keeps the
    // capacity, leaves the growth of the vectors out of the times.
    ours.reserve(4 * Times);
    peers.reserve(4 * Times);
    Compare(
        "bit writer, 32-bit values", Times,
        [&] {
            ours.clear();
            NmBitStream::CmWriteBuffer buffer(&ours);
            NmBitStream::CmBitWriter writer(&buffer);
            for (std::uint32_t i = 0; i < Times; ++i) writer.Write(i, 32);
            Keep(ours.data());
        },
        "four push_backs",
        [&] {
            peers.clear();
            // Most significant byte first: 258 is stored as 0, 0, 1, 2.
            for (std::uint32_t i = 0; i < Times; ++i)
                for (int shift = 24; shift >= 0; shift -= 8) peers.push_back(static_cast<std::uint8_t>(i >> shift));
            Keep(peers.data());
        });
}

}  // namespace

int main() {
    // Must come before the first measurement: localtime_r need not read TZ itself, so tzset does
    // it here. Naming a zone makes the results independent of the machine's own setting.
    setenv("TZ", "Europe/Copenhagen", 1);
    tzset();
    // The standard library leaves out its atomic operations in a process that never had a second thread.
    std::thread([] {}).join();
    MeasureClock();
    MeasureLocalTime();
    MeasureTexts();
    MeasureBits();
}
