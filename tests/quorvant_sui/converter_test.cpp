#include "tests/expected.h"
#include "tests/quorvant_sui/transactions.h"

#include <gtest/gtest.h>

using namespace quorvant_sui;

namespace
{

TEST(Converter, SaysWhatEachTransactionDoes)
{
    for (const auto& [name, encoding] : test::transactions().items()) {
        const auto wrapper = SuiTransactionWrapper::from_string(encoding.get_ref<const std::string&>());
        ASSERT_TRUE(wrapper) << name << ": " << wrapper.error().message();
        EXPECT_EQ(base::hex(encode(wrapper->transaction)), encoding) << name;
        test::expect_text(name, test::outline(*wrapper));
    }
}

} // namespace
