#include "tests/show-review/show.h"

#include <fstream>
#include <iostream>
#include <iterator>

// Prints the whole review of a request, as a person would have to read it before signing.
int main(int argc, char** argv)
{
    if (argc != 2) {
        std::cerr << "usage: show-review REQUEST.json\n";
        return 2;
    }
    std::ifstream file(argv[1], std::ios::binary);
    const std::string request{std::istreambuf_iterator<char>(file), {}};
    if (!file) {
        std::cerr << "can't read " << argv[1] << '\n';
        return 1;
    }
    const auto review = test::show_review(request);
    if (!review) {
        std::cerr << review.error() << '\n';
        return 1;
    }
    std::cout << *review;
    return 0;
}
