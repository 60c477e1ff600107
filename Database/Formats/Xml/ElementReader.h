// The walk over an element's children that all XML readers of the database share.
//
// A reader is a list of rules, one for each child name, and a policy for the names that have no rule:
//
//     ReadInContext("link", [&] {
//         ReadChildren(element, RefuseOthers(". Allowed nodes are 'path' and 'size'!"),
//                      OnText("path", link.path),
//                      On("size", [&](const auto& child) { link.size = child.Unsigned(); }));
//     });
//
// Names are case-sensitive and children are visited in document order, so a repeated child overwrites the earlier one.
// The element is a CmDomElement or a CmFastElement. Failures throw NmError::CmError.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "Primitives/Error/Error.h"
#include "Primitives/Xerces/DomReaders.h"

namespace NmDatabase::NmXml {

template <class Read>
struct SmRule {
    std::string_view name;
    Read read;
};

template <class Read>
SmRule<Read> On(std::string_view name, Read read) {
    return {name, read};
}
inline auto Skip(std::string_view name) {
    return On(name, [](const auto&) {});
}
template <class Target>
auto OnText(std::string_view name, Target& target) {
    return On(name, [&target](const auto& child) { target = child.Text(); });
}
template <class Target>
auto OnBool(std::string_view name, Target& target) {
    return On(name, [&target](const auto& child) { target = child.Bool(); });
}
inline auto OnUnsigned(std::string_view name, std::uint64_t& target) {
    return On(name, [&target](const auto& child) { target = child.Unsigned(); });
}
// Keeps the child itself, to be read later.
template <class Element>
auto OnElement(std::string_view name, Element& target) {
    return On(name, [&target](const Element& child) { target = child; });
}

// What happens to a child that has no rule.
struct SmOtherChildren {
    std::optional<std::string_view> refusal;
};
inline constexpr SmOtherChildren IgnoreOthers{};
// The error message is "Node 'name' is not allowed" followed by `ending`.
constexpr SmOtherChildren RefuseOthers(std::string_view ending) { return {ending}; }

[[noreturn]] void ThrowNotAllowed(std::string_view name, std::string_view ending);

template <class Element, class... Rules>
void ReadChildren(const Element& element, const SmOtherChildren& others, const Rules&... rules) {
    for (Element child = element.FirstChild(); child; child = child.NextSibling()) {
        const auto name = child.Name();
        const bool known = ((name == rules.name && (rules.read(child), true)) || ...);
        if (!known && others.refusal) ThrowNotAllowed(name, *others.refusal);
    }
}

// Runs `read` and adds "Error reading 'elementName' node!" to whatever it throws. A value that cannot be read is
// appended to that message; any other error becomes its cause.
template <class Read>
void ReadInContext(std::string_view elementName, Read&& read, std::string_view punctuation = "!") {
    const auto context = [&] {
        return std::string("Error reading '").append(elementName).append("' node").append(punctuation);
    };
    try {
        read();
    } catch (const NmXerces::XMLExceptionUtils& error) {
        NM_THROW(NmError::CmError, context() + " " + error.GetMessage());
    } catch (const NmError::CmError& error) {
        NM_THROW(NmError::CmError, context(), error);
    }
}

}  // namespace NmDatabase::NmXml
