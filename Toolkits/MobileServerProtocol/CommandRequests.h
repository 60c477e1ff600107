// The commands that the client sends. Each is a name and an ordered list of parameters.
//
// These are value types. Failures: only std::bad_alloc.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmMobileServerCommunication {

// Pairs of name and value. A name may occur more than once.
using CmParameterList = std::vector<std::pair<std::string, std::string>>;

// The request classes below send the choices as words, not as these numbers.
enum class SmStreamType : std::uint32_t { Native = 0, Transcoded = 1 };
enum class SmMethodType : std::uint32_t { Push = 0, Pull = 1 };
enum class SmSignalType : std::uint32_t { Live = 0, Playback = 1 };
enum class SmPasswordKind { Permanent, OneTime };

// Holds what is common to all commands. The constructor of a derived class appends its own
// parameters first, and the caller then appends optional ones with the public Add methods. The
// list keeps the order of the calls. Nothing is replaced or checked for duplicates, so adding a
// parameter twice leaves two entries.
class CmCommandRequest {
public:
    const std::string& GetCommandName() const { return mName; }
    const std::string& GetConnectionId() const { return mConnectionId; }
    std::uint32_t GetSequenceId() const { return mSequenceId; }
    const CmParameterList& GetInputParams() const { return mParams; }

    void AddBlocking(bool on) { AddSwitch("Blocking", on); }
    void AddRequestPrevNextSyncTime(bool on) { AddSwitch("RequestPrevNextSyncTime", on); }
    void AddRequestMotionAndSequenceId(bool on) { AddSwitch("RequestMotionAndSequenceId", on); }
    void AddRequestSignatures(bool on) { AddSwitch("RequestSignatures", on); }
    void AddSeekType(const std::string& type) { Add("SeekType", type); }
    // Sent as a decimal count of milliseconds, for example "1500".
    void AddTime(const NmTimeStamp::CmTimeStamp& time) { AddMilliseconds("Time", time); }
    // Appends both ends of the slice, the beginning first.
    void AddTimeRestriction(const NmTimeStamp::CmTimeSlice& slice) {
        AddMilliseconds("TimeRestrictionStart", slice.GetBegin());
        AddMilliseconds("TimeRestrictionEnd", slice.GetEnd());
    }

protected:
    // Protected, so that a command is created only through a class that supplies its name. The
    // connection and sequence ids are kept apart from the parameters, and the serializer writes
    // them to places of their own.
    CmCommandRequest(const char* name, const std::string& connectionId, std::uint32_t sequenceId)
        : mName(name), mConnectionId(connectionId), mSequenceId(sequenceId) {}
    // Copies both texts and does not escape them, so values are passed in as plain text.
    void Add(const char* name, const std::string& value) { mParams.emplace_back(name, value); }

private:
    // Switching off still adds an entry with "No", which is not the same request as leaving the
    // parameter out.
    void AddSwitch(const char* name, bool on) { Add(name, on ? "Yes" : "No"); }
    void AddMilliseconds(const char* name, const NmTimeStamp::CmTimeStamp& time) {
        Add(name, std::to_string(time.GetAsMilliseconds()));
    }

    std::string mName, mConnectionId;
    std::uint32_t mSequenceId;
    CmParameterList mParams;
};

class CmConnectRequest : public CmCommandRequest {
public:
    CmConnectRequest(const std::string& connectionId, std::uint32_t sequenceId, const std::string& publicKey)
        : CmCommandRequest("Connect", connectionId, sequenceId) {
        // Without a key the parameter is left out altogether, not sent empty.
        if (!publicKey.empty()) Add("PublicKey", publicKey);
    }
};

class CmLoginRequest : public CmCommandRequest {
public:
    // The name and the password must already be encrypted.
    CmLoginRequest(const std::string& connectionId, std::uint32_t sequenceId, const std::string& userName,
                   const std::string& password, SmPasswordKind kind)
        : CmCommandRequest("LogIn", connectionId, sequenceId) {
        Add("Username", userName);
        Add("Password", password);
        // A permanent password is the unmarked case: no "Type" parameter is sent for it.
        if (kind == SmPasswordKind::OneTime) Add("Type", "OneTimePassword");
    }
};

class CmLiveMessageRequest : public CmCommandRequest {
public:
    // Adds no parameters of its own, so the list is empty unless the caller appends some.
    CmLiveMessageRequest(const std::string& connectionId, std::uint32_t sequenceId)
        : CmCommandRequest("LiveMessage", connectionId, sequenceId) {}
};

class CmDisconnectRequest : public CmCommandRequest {
public:
    CmDisconnectRequest(const std::string& connectionId, std::uint32_t sequenceId)
        : CmCommandRequest("Disconnect", connectionId, sequenceId) {}
};

class CmRequestStreamRequest : public CmCommandRequest {
public:
    // Appends four parameters in a fixed order. A transcoded live stream that is pulled from
    // camera "c1" gives CameraId "c1", StreamType "Transcoded", MethodType "Pull" and SignalType
    // "Live".
    CmRequestStreamRequest(const std::string& connectionId, std::uint32_t sequenceId, const std::string& cameraId,
                           SmStreamType stream, SmMethodType method, SmSignalType signal)
        : CmCommandRequest("RequestStream", connectionId, sequenceId) {
        Add("CameraId", cameraId);
        // In this and the next two choices, any value other than the one tested is sent as the
        // default word: "Native", "Push" or "Live".
        Add("StreamType", stream == SmStreamType::Transcoded ? "Transcoded" : "Native");
        Add("MethodType", method == SmMethodType::Pull ? "Pull" : "Push");
        Add("SignalType", signal == SmSignalType::Playback ? "Playback" : "Live");
    }
};

class CmChangeStreamRequest : public CmCommandRequest {
public:
    // Names only the stream. What is to change in it has to be appended afterwards with the Add
    // methods of the base class.
    CmChangeStreamRequest(const std::string& connectionId, std::uint32_t sequenceId, const std::string& videoId)
        : CmCommandRequest("ChangeStream", connectionId, sequenceId) {
        Add("VideoId", videoId);
    }
};

class CmCloseStreamRequest : public CmCommandRequest {
public:
    // The video id is the only parameter and is passed on unchecked, even if it is empty.
    CmCloseStreamRequest(const std::string& connectionId, std::uint32_t sequenceId, const std::string& videoId)
        : CmCommandRequest("CloseStream", connectionId, sequenceId) {
        Add("VideoId", videoId);
    }
};

}  // namespace NmMobileServerCommunication
