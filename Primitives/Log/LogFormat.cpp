/*
 * Converts between the parts of a log's file names and lines and their text, without touching a
 * file. FormatLogFileName and ParseLogFileName undo each other for four-digit years and numbers
 * from 1 to 999999999, given the same prefix. FormatLogEntry lays out a line in padded columns,
 * and ReadLogLevel relies on this layout to find the level again, so the two must change together.
 * The one state that outlives a call is a cached time text per thread, which therefore needs no
 * lock.
 */
#include "Primitives/Log/LogFormat.h"

#include <algorithm>
#include <array>
#include <charconv>

namespace NmLog {
namespace {

constexpr std::size_t TimeWidth = 29;  // For years up to 9999.
constexpr std::size_t MillisecondsAt = 20;
constexpr std::size_t ThreadIdWidth = 6;
constexpr std::size_t LevelWidth = 11;
constexpr std::size_t MostDigits = 9;  // In a file's number. The log never writes more.

// A value wider than the column is written whole, not cut: 1234567 in a width of 6 takes seven
// characters. The min keeps the subtraction from wrapping below zero.
void AppendPadded(std::string& text, std::uint32_t value, std::size_t width, char fill) {
    const std::string digits = std::to_string(value);
    text.append(width - std::min(width, digits.size()), fill).append(digits);
}

// Keeps the text of the last second for each thread, since a busy one writes many lines a second.
void AppendTime(std::string& text, const NmTimeStamp::CmTimeStamp& time) {
    static thread_local std::uint64_t lastSecond = 0;  // Since 1601, like the ticks.
    static thread_local std::array<char, TimeWidth> ofSecond;
    const std::uint64_t milliseconds = time.GetTicks() / NmTimeStamp::CmTimeSpan::TicksPerMillisecond;
    if (milliseconds / 1000 != lastSecond) {
        const std::string whole = time.GetAsFormattedString("YYYY'-'MM'-'DD' 'HH':'mm':'SS'.'fffZ", false);
        std::copy_n(whole.begin(), std::min(whole.size(), TimeWidth), ofSecond.begin());
        lastSecond = milliseconds / 1000;
    }
    const std::size_t start = text.size();
    text.append(ofSecond.data(), ofSecond.size());
    // Patches the three digits into the cached text. Adding 1000 keeps leading zeros: 45 gives
    // "1045", and the three characters from index 1 are "045".
    text.replace(start + MillisecondsAt, 3, std::to_string(1000 + milliseconds % 1000), 1, 3);
}

// Reads a file name from left to right.
class CmNameReader {
public:
    explicit CmNameReader(const std::string& text) : mAt(text.data()), mEnd(text.data() + text.size()) {}
    [[nodiscard]] bool Skip(const std::string& expected) {
        if (static_cast<std::size_t>(mEnd - mAt) < expected.size() ||
            !std::equal(expected.begin(), expected.end(), mAt))
            return false;
        mAt += expected.size();
        return true;
    }
    template <class Number>
    [[nodiscard]] bool Read(Number& number, std::size_t least, std::size_t most) {
        // A longer run of digits leaves its rest for the next Skip to reject. Nine digits fit 32
        // bits, so a file number cannot overflow. As the fields are unsigned, from_chars also
        // refuses a minus sign.
        const char* const last = mAt + std::min<std::size_t>(most, static_cast<std::size_t>(mEnd - mAt));
        const auto [end, error] = std::from_chars(mAt, last, number);
        if (error != std::errc() || static_cast<std::size_t>(end - mAt) < least) return false;
        mAt = end;
        return true;
    }
    bool IsAtEnd() const { return mAt == mEnd; }

private:
    const char* mAt;
    const char* const mEnd;
};

}  // namespace

std::string FormatLogFileName(const std::string& prefix, const SmLogFileName& name) {
    std::string text = prefix + "_";
    AppendPadded(text, name.year, 4, '0');
    text += '_';
    AppendPadded(text, name.month, 2, '0');
    text += '_';
    AppendPadded(text, name.day, 2, '0');
    return text + "-" + std::to_string(name.number) + ".log";
}

std::optional<SmLogFileName> ParseLogFileName(const std::string& prefix, const std::string& text) {
    SmLogFileName name;
    CmNameReader reader(text);
    const bool isOurs = reader.Skip(prefix) && reader.Skip("_") && reader.Read(name.year, 4, 4) && reader.Skip("_") &&
                        reader.Read(name.month, 2, 2) && reader.Skip("_") && reader.Read(name.day, 2, 2) &&
                        reader.Skip("-") && reader.Read(name.number, 1, MostDigits) && reader.Skip(".log") &&
                        reader.IsAtEnd() && name.number != 0;
    return isOurs ? std::optional(name) : std::nullopt;
}

std::string FormatLogEntry(const NmTimeStamp::CmTimeStamp& time, std::uint32_t threadId, const std::string& level,
                           const std::string& message) {
    std::string entry;
    // The 8 covers the seven characters of " [", "] " and " - ".
    entry.reserve(TimeWidth + ThreadIdWidth + std::max(LevelWidth, level.size()) + message.size() + 8);
    AppendTime(entry, time);
    entry += " [";
    AppendPadded(entry, threadId, ThreadIdWidth, ' ');
    entry.append("] ").append(level).append(LevelWidth - std::min(LevelWidth, level.size()), ' ');
    return entry.append(" - ").append(message);
}

std::optional<std::string_view> ReadLogLevel(std::string_view line) {
    constexpr std::string_view threadBegins = " [", threadEnds = "] ", levelEnds = " - ";
    if (line.size() < TimeWidth || !line.substr(TimeWidth).starts_with(threadBegins)) return std::nullopt;
    // The end of the thread is searched for because a long ID widens its column. If it is missing,
    // level has wrapped around, but end is npos too, and the function returns before using level.
    const std::size_t thread = line.find(threadEnds, TimeWidth), level = thread + threadEnds.size();
    const std::size_t end = thread != std::string_view::npos ? line.find(levelEnds, level) : thread;
    if (end == std::string_view::npos) return std::nullopt;
    return line.substr(level, line.find_last_not_of(' ', end) + 1 - level);
}

std::string EncodeLogEntry(const std::string& entry, bool newLineFirst) {
    std::string bytes;
    bytes.reserve(entry.size() + 16);
    if (newLineFirst) bytes += "\r\n";
    for (std::size_t at = 0; at < entry.size();) {
        const std::size_t lineEnd = entry.find('\n', at);
        // After the last line break lineEnd is npos, and append shortens the huge length to what
        // is left.
        bytes.append(entry, at, lineEnd - at);
        if (lineEnd == std::string::npos) break;
        bytes += "\r\n";
        at = lineEnd + 1;
    }
    return bytes;
}

}  // namespace NmLog
