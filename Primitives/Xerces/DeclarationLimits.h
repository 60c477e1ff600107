// Limits the document type declaration, for both the DOM and the SAX parser.
//
// A document may declare nothing that the parser would copy into the content, so its content is never larger than its
// source. That rules out entities and default attribute values. The five predefined entities and character references
// need no declaration and work as usual. Up to 1,000 other declarations are accepted.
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
        Parser::resetDocType();
    }
    void entityDecl(const xercesc::DTDEntityDecl&, const bool, const bool) override {
        Stop(u"entity declarations are not supported");
    }
    void startAttList(const xercesc::DTDElementDecl& element) override {
        Count();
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
};

}  // namespace NmXerces
