#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

// What a person is shown of a transaction before they sign it: a tree of labelled fields, the same for every chain.
namespace quorvant
{

struct AnnotatedPayloadField;

// How much a field tells of the data that it stands for. Visualisers mark the fields whose data they left raw.
enum class Completeness : std::uint8_t { Complete, Partial, Undecoded };

// What every kind of field has. The fallback text says all that the field says, in one line.
struct SignablePayloadFieldCommon {
    std::string fallback_text;
    std::string label;
    bool operator==(const SignablePayloadFieldCommon&) const = default;
};

struct SignablePayloadFieldText {
    std::string text;
    bool operator==(const SignablePayloadFieldText&) const = default;
};

struct SignablePayloadFieldTextV2 {
    std::string text;
    bool operator==(const SignablePayloadFieldTextV2&) const = default;
};

struct SignablePayloadFieldAddress {
    std::string address;
    std::string name;
    bool operator==(const SignablePayloadFieldAddress&) const = default;
};

struct SignablePayloadFieldAddressV2 {
    std::string address;
    std::string name; // empty when there is none
    std::optional<std::string> note;
    std::string asset_label; // such as the symbol of the token at this address; empty when there is none
    std::optional<std::string> badge_text;
    bool operator==(const SignablePayloadFieldAddressV2&) const = default;
};

struct SignablePayloadFieldNumber {
    std::string number;
    bool operator==(const SignablePayloadFieldNumber&) const = default;
};

struct SignablePayloadFieldAmount {
    std::string amount;
    std::optional<std::string> abbreviation;
    bool operator==(const SignablePayloadFieldAmount&) const = default;
};

struct SignablePayloadFieldAmountV2 {
    std::string amount;
    std::optional<std::string> abbreviation;
    bool operator==(const SignablePayloadFieldAmountV2&) const = default;
};

struct SignablePayloadFieldDivider {
    std::string style;
    bool operator==(const SignablePayloadFieldDivider&) const = default;
};

struct SignablePayloadFieldListLayout {
    std::vector<AnnotatedPayloadField> fields;
    bool operator==(const SignablePayloadFieldListLayout&) const;
};

// Shown by its expanded list if that has fields, else by its condensed list if that has, else by its own texts.
struct SignablePayloadFieldPreviewLayout {
    std::optional<std::string> title;
    std::optional<std::string> subtitle;
    std::optional<SignablePayloadFieldListLayout> condensed;
    std::optional<SignablePayloadFieldListLayout> expanded;
    bool operator==(const SignablePayloadFieldPreviewLayout&) const = default;
};

// Content that could not be fully decoded.
struct SignablePayloadFieldUnknown {
    std::string data;
    std::string explanation;
    bool operator==(const SignablePayloadFieldUnknown&) const = default;
};

struct SignablePayloadField {
    using Body =
        std::variant<SignablePayloadFieldText, SignablePayloadFieldTextV2, SignablePayloadFieldAddress,
                     SignablePayloadFieldAddressV2, SignablePayloadFieldNumber, SignablePayloadFieldAmount,
                     SignablePayloadFieldAmountV2, SignablePayloadFieldDivider, SignablePayloadFieldPreviewLayout,
                     SignablePayloadFieldListLayout, SignablePayloadFieldUnknown>;

    SignablePayloadFieldCommon common;
    Body body;
    std::optional<Completeness> mark = {}; // never written out; if absent, `completeness` judges by the fields within

    template<class Kind>
    Kind* as()
    {
        return std::get_if<Kind>(&body);
    }
    template<class Kind>
    const Kind* as() const
    {
        return std::get_if<Kind>(&body);
    }
    bool operator==(const SignablePayloadField&) const = default;
};

struct SignablePayloadFieldStaticAnnotation {
    std::string text;
    bool operator==(const SignablePayloadFieldStaticAnnotation&) const = default;
};

// An annotation that the program which shows the field has to look up.
struct SignablePayloadFieldDynamicAnnotation {
    std::string annotation_type;
    std::string id;
    std::vector<std::string> params;
    bool operator==(const SignablePayloadFieldDynamicAnnotation&) const = default;
};

struct AnnotatedPayloadField {
    std::optional<SignablePayloadFieldStaticAnnotation> static_annotation;
    std::optional<SignablePayloadFieldDynamicAnnotation> dynamic_annotation;
    SignablePayloadField signable_payload_field;

    // At the top of a payload a field stands without annotations, so what a builder returns goes there as it is.
    operator SignablePayloadField() && { return std::move(signable_payload_field); }
    bool operator==(const AnnotatedPayloadField&) const = default;
};

// The field with a mark on it.
template<class Field>
Field marked(Completeness mark, Field field)
{
    if constexpr (requires { field.signable_payload_field; })
        field.signable_payload_field.mark = mark;
    else
        field.mark = mark;
    return field;
}

// The field's own mark, or what the fields within it say together: some decoded and some not are `Partial`.
Completeness completeness(const SignablePayloadField& field);

struct SignablePayload {
    SignablePayload(std::int64_t version_number, std::string title_text, std::optional<std::string> subtitle_text,
                    std::vector<SignablePayloadField> payload_fields, std::string type);

    std::string version;
    std::string title;
    std::optional<std::string> subtitle;
    std::vector<SignablePayloadField> fields;
    std::string payload_type; // such as "EthereumTx"
    bool operator==(const SignablePayload&) const = default;
};

} // namespace quorvant
