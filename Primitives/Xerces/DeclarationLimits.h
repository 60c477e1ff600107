// What a text may declare in its document type, for both of the library's parsers:
//  - 1,000 things altogether; an entity holds up to 1,000 characters;
//  - no parameter entities, whose references the parser does not count;
//  - no default attribute values, which multiply with every element. The parser expands the references in one, again
//    without counting, before it tells of it: so no attribute list may follow an entity.
#pragma once

#include <xercesc/framework/XMLNotationDecl.hpp>
#include <xercesc/validators/DTD/DTDAttDef.hpp>
#include <xercesc/validators/DTD/DTDElementDecl.hpp>
#include <xercesc/validators/DTD/DTDEntityDecl.hpp>

namespace NmXerces {

template <class Parser>
class CmWithDeclarationLimits : public Parser {
public:
    using Parser::Parser;

    void resetDocType() override {
        mDeclarations = 0;
        mHasEntities = false;
        Parser::resetDocType();
    }
    void entityDecl(const xercesc::DTDEntityDecl& entity, const bool isParameter, const bool isIgnored) override {
        Count();
        if (isParameter) Stop(u"parameter entities are not supported");
        if (entity.getValueLen() > 1000) Stop(u"an entity is longer than 1000 characters");
        mHasEntities = true;
        Parser::entityDecl(entity, isParameter, isIgnored);
    }
    void startAttList(const xercesc::DTDElementDecl& element) override {
        Count();
        if (mHasEntities) Stop(u"attribute lists after entities are not supported");
        Parser::startAttList(element);
    }
    void attDef(const xercesc::DTDElementDecl& element, const xercesc::DTDAttDef& attribute,
                const bool isIgnored) override {
        Count();
        if (attribute.getValue() != nullptr) Stop(u"default attribute values are not supported");
        Parser::attDef(element, attribute, isIgnored);
    }
    void elementDecl(const xercesc::DTDElementDecl& element, const bool isIgnored) override {
        Count();
        Parser::elementDecl(element, isIgnored);
    }
    void notationDecl(const xercesc::XMLNotationDecl& notation, const bool isIgnored) override {
        Count();
        Parser::notationDecl(notation, isIgnored);
    }

private:
    // Reports a fatal error and ends the parse by throwing.
    virtual void Stop(const XMLCh* message) = 0;
    void Count() {
        if (++mDeclarations > 1000) Stop(u"the document type has more than 1000 declarations");
    }

    int mDeclarations = 0;
    bool mHasEntities = false;
};

}  // namespace NmXerces
