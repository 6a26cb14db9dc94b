// The fields of a submitted form, as the request carries them.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace web {

struct Submission {
    struct Entry {
        std::string name;
        std::string value; ///< any bytes
    };

    /// From "name=value&...". Of a field that comes several times only the last one counts, so
    /// what is checked is what is stored.
    explicit Submission(std::string_view body);
    std::optional<std::string_view> operator[](std::string_view name) const;

    std::vector<Entry> entries; ///< in the request's order
};

} // namespace web
