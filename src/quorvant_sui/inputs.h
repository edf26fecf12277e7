#pragma once

#include "quorvant_sui/ptb.h"

#include <string>

// What the inputs of a transaction hold, and the arguments that name them.
namespace quorvant_sui
{

std::unexpected<quorvant::QuorvantError> undecoded(std::string text);

// A boolean, or an unsigned number of 32, 64 or 128 bits.
template<class T>
quorvant::Result<T> decode_number(const SuiCallArg& input);

quorvant::Result<base::ByteView> pure_bcs_bytes(const SuiCallArg& input);
quorvant::Result<SuiAddress> pure_address(const SuiCallArg& input);

// The place of the input that an argument names.
quorvant::Result<std::size_t> parse_numeric_argument(const SuiArgument& argument);

// The object that an argument of a call names.
quorvant::Result<ObjectID> get_object_value(const ptb::Block& block, const SuiArguments& arguments,
                                            std::size_t position);

} // namespace quorvant_sui
