// The site of a new module on a rack of its own, asked by a user who is logged in.
#pragma once

#include "site/Site.h"
#include <Platform/NvRam.h>
#include <WebMonitor/WebMonitor.h>
#include <rackio/ModuleBus.h>

#include <OwnRack.h>
#include <gtest/gtest.h>

class SiteTest : public testing::Test {
protected:
    SiteTest() {
        HrdwEraseNVRam();
        HrdwWriteNVRamSignature();
        IMBInit();
        web::WebMonInitData(StartKind::Cold);
    }

    static web::Request request(std::string_view method, std::string_view path,
                                std::string_view body = {}) {
        return {.method = method,
                .path = path,
                .loggedIn = true,
                .host = "module:8088",
                .contentType = "application/x-www-form-urlencoded",
                .body = body};
    }
    static std::string get(std::string_view path) { return answer(request("GET", path)).body; }

    /// The status text of the page that follows.
    static std::string submit(const std::string& form, std::string_view body) {
        const std::string page = answer(request("POST", "/Forms/" + form, body)).body;
        return between(page, "role=\"alert\">", "</p>");
    }
    /// What the page shows in a text field.
    static std::string field(std::string_view path, const std::string& name) {
        return between(between(get(path), "name=\"" + name + '"', "\n"), "value=\"", "\">");
    }

    static std::string between(const std::string& text, const std::string& start,
                               const std::string& end) {
        const std::size_t first = text.find(start);
        if (first == text.npos)
            return "(no " + start + ")";
        const std::size_t from = first + start.size();
        return text.substr(from, text.find(end, from) - from);
    }

    OwnRack rack;
};

#define EXPECT_SHOWS(page, text) EXPECT_PRED_FORMAT2(testing::IsSubstring, text, page)
