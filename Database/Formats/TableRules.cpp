/*
 * Reads the columns and the meta data of a table for formats 1.1 and 1.2, with either parser. Both
 * column readers lead to one template and differ only in how they treat unknown children. Meta
 * data has a separate reader for each parser, because they find the key in different ways. The
 * results are added to the caller's containers, so a caller that wants a fresh list must clear it
 * first.
 */
#include "Database/Formats/TableRules.h"

namespace NmDatabase::XMLSerializers::V11_V12_Shared {
namespace {

using namespace NmXml;

template <class Element>
void ReadColumn(const Element& element, const SmOtherChildren& others, std::vector<SmColumnInformation>& columns) {
    // The column is added before it is read, so a partly filled one remains if reading throws. The
    // reference holds because nothing else is appended meanwhile.
    SmColumnInformation& column = columns.emplace_back();
    const auto onField = [&](const SmColumnField& field) { return OnUnsigned(field.element, column.*field.member); };
    ReadInContext("bank", [&] {
        // The fields are listed by index, so a seventh entry in ColumnFields would need its own
        // rule here.
        ReadChildren(element, others,                                                               //
                     OnText("name", column.name), OnUnsigned("size", column.size),                  //
                     onField(ColumnFields[0]), onField(ColumnFields[1]), onField(ColumnFields[2]),  //
                     onField(ColumnFields[3]), onField(ColumnFields[4]), onField(ColumnFields[5]),  //
                     Skip("type"), Skip("description"), Skip("group"));
    });
}

}  // namespace

void ReadCacheColumn(const CmDomElement& element, std::vector<SmColumnInformation>& columns) {
    ReadColumn(element, RefuseWithoutList, columns);
}

void ReadCacheColumn(const CmFastElement& element, std::vector<SmColumnInformation>& columns) {
    ReadColumn(element, IgnoreOthers, columns);
}

void XMLReadMetaData(const CmDomElement& element, MetaDataMap& metaData) {
    const auto readEntry = [&](const CmDomElement& entry) {
        // The key may stand anywhere among the attributes, and a repeated key replaces the earlier
        // value.
        const auto key = entry.FindAttribute("key");
        if (!key) NM_THROW(NmError::CmError, "'key' attribute of 'entry' element was not found!");
        metaData[*key] = entry.Text();
    };
    ReadInContext("meta_data",
                  [&] { ReadChildren(element, RefuseOthers(". Allowed node is: 'entry'!"), On("entry", readEntry)); });
}

void XMLReadMetaData(const CmFastElement& element, MetaDataMap& metaData, std::string_view punctuation) {
    const auto read = [&] {
        for (CmFastElement entry = element.FirstChild(); entry; entry = entry.NextSibling()) {
            if (entry.Name() != "entry")
                ThrowNotAllowed(entry.Name(), std::string(". Allowed node is: 'entry'").append(punctuation));
            // Only the first attribute is looked at: an entry with 'key' first is stored, but one
            // with another attribute before 'key' is skipped without an error.
            const CmFastAttribute first = CmFastAttribute::AllOf(entry);
            if (first && first.Name() == "key") metaData[std::string(first.Text())] = entry.Text();
        }
    };
    ReadInContext("meta_data", read, punctuation);
}

}  // namespace NmDatabase::XMLSerializers::V11_V12_Shared
