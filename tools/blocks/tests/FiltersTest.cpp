// Which blocks a download takes for filters. It guesses that from their parameters.

#include "download/Filters.h"
#include "text/Notation.h"

#include <gtest/gtest.h>

TEST(Filters, AreThoseThatADownloadMayBringToAValue) {
    std::vector<std::string> filters;
    for (const blocks::BlockType* type : hsehost::blockTypes())
        if (hsehost::isFilter(*type))
            filters.push_back(type->mnemonic);
    EXPECT_EQ(filters, (std::vector<std::string>{"TF", "SLLAG"}))
        << "A download puts such a block in Man for a moment and gives its output its input's "
           "value, so that it moves no valve behind it. If that is right for the new type, it "
           "belongs here; if not, isFilter has to leave it out.";
}
