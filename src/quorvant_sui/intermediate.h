#pragma once

#include "quorvant/errors.h"
#include "quorvant_sui/transaction.h"

#include <cstdint>
#include <string>
#include <tuple>
#include <vector>

// A transaction for machines that judge it: its commands with their arguments as JSON, written as borsh.
namespace quorvant_sui
{

struct SuiIntermediateCommand {
    std::string kind;
    std::string package; // this and the next two are a Move call's alone
    std::string module;
    std::string function;
    std::vector<std::string> type_arguments;
    std::string arguments; // canonical JSON
    static constexpr auto members = std::tuple(
        &SuiIntermediateCommand::kind, &SuiIntermediateCommand::package, &SuiIntermediateCommand::module,
        &SuiIntermediateCommand::function, &SuiIntermediateCommand::type_arguments, &SuiIntermediateCommand::arguments);
};

struct SuiGasSummary {
    std::string budget;
    std::string price;
    std::string owner;
    std::vector<std::string> payment; // canonical JSON
    static constexpr auto members =
        std::tuple(&SuiGasSummary::budget, &SuiGasSummary::price, &SuiGasSummary::owner, &SuiGasSummary::payment);
};

struct SuiIntermediateOutput {
    std::uint16_t version = 1;
    std::string sender;
    std::vector<SuiIntermediateCommand> commands;
    SuiGasSummary gas;
    std::string expiration; // canonical JSON, or nothing
    static constexpr auto members =
        std::tuple(&SuiIntermediateOutput::version, &SuiIntermediateOutput::sender, &SuiIntermediateOutput::commands,
                   &SuiIntermediateOutput::gas, &SuiIntermediateOutput::expiration);
};

quorvant::Result<SuiIntermediateOutput> build_intermediate_output(const TransactionDataV1& transaction);

} // namespace quorvant_sui
