#include "trenvik/idl_types.h"

#include "base/result.h"

#include <algorithm>
#include <unordered_map>

#include <fmt/format.h>

namespace trenvik
{
namespace
{

class TypeResolver
{
public:
    explicit TypeResolver(std::vector<IdlTypeDefinition>& types) : types_(types), heights_(types.size()) {}

    IdlResult<void> resolve(std::vector<IdlInstruction>& instructions)
    {
        for (std::size_t i = 0; i < types_.size(); ++i)
            if (!places_.emplace(types_[i].name, i).second)
                return std::unexpected("multiple types with the same name detected: " + types_[i].name);
        for (auto& definition : types_)
            for_each_type(definition.type, [this](IdlType& type) { find(type); });
        for (auto& instruction : instructions)
            for (auto& argument : instruction.args)
                find(argument.type);
        for (std::size_t i = 0; i < types_.size(); ++i)
            TRY(check(i));
        return {};
    }

private:
    static constexpr std::size_t most_names = 11; // that stand directly within one another

    static void for_each_type(IdlFields& fields, auto&& use)
    {
        for (auto& field : fields.items)
            use(field.type);
    }

    static void for_each_type(IdlTypeDefinition::Body& body, auto&& use)
    {
        if (auto* structure = std::get_if<IdlTypeDefinition::Struct>(&body))
            for_each_type(structure->fields, use);
        else if (auto* alias = std::get_if<IdlTypeDefinition::Alias>(&body))
            use(alias->value);
        else
            for (auto& variant : std::get<IdlTypeDefinition::Enum>(body).variants)
                if (variant.fields)
                    for_each_type(*variant.fields, use);
    }

    void find(IdlType& type) const
    {
        if (const auto place = places_.find(type.name); type.kind == IdlType::Kind::Defined && place != places_.end())
            type.definition = place->second;
        for (auto& element : type.element)
            find(element);
    }

    // Types within an option, a vector or an array aren't followed: reading their values uses up bytes or an allowance,
    // so it ends in any case. The height of a checked type is kept, so that the type isn't walked through again for
    // every other type that names it.
    IdlResult<void> check(std::size_t place)
    {
        const auto& name = types_[place].name;
        if (path_.size() >= most_names)
            return std::unexpected("defined types resolution max depth exceeded on type: " + name);
        if (std::ranges::find(path_, place) != path_.end())
            return std::unexpected("defined types cycle check failed. Recursive type found: " + name);
        if (heights_[place] != 0 && path_.size() + heights_[place] <= most_names)
            return {};
        path_.push_back(place);
        IdlResult<void> checked;
        std::size_t height = 0;
        for_each_type(types_[place].type, [&](const IdlType& type) {
            if (!checked || type.kind != IdlType::Kind::Defined)
                return;
            checked = type.definition == IdlType::unknown ? unknown_type(type.name) : check(type.definition);
            if (checked)
                height = std::max(height, heights_[type.definition]);
        });
        path_.pop_back();
        heights_[place] = height + 1;
        return checked;
    }

    static IdlResult<void> unknown_type(const std::string& name)
    {
        return std::unexpected(fmt::format("type {} not found in IDL", name));
    }

    std::vector<IdlTypeDefinition>& types_;
    std::vector<std::size_t> heights_; // of names that stand directly within one another; 0 before a type is checked
    std::vector<std::size_t> path_;
    std::unordered_map<std::string_view, std::size_t> places_;
};

} // namespace

IdlResult<void> resolve_types(Idl& idl)
{
    return TypeResolver(idl.types).resolve(idl.instructions);
}

} // namespace trenvik
