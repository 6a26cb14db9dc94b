// A rack of a test's own, seen from the plant; the module finds it through its settings.
#pragma once

#include <backplane/Rack.h>
#include <bsp/Settings.h>

#include <cstdio>
#include <cstdlib>
#include <memory>
#include <stdexcept>
#include <string>
#include <unistd.h>

class OwnRack {
public:
    OwnRack() {
        close(mkstemp(path.data()));
        settings::set("rack", path);
        std::string error;
        _plant = backplane::Rack::open(path, error);
        if (!_plant)
            throw std::runtime_error(error);
    }
    ~OwnRack() { std::remove(path.c_str()); }
    OwnRack(const OwnRack&) = delete;
    OwnRack& operator=(const OwnRack&) = delete;

    backplane::Rack* operator->() const { return _plant.get(); }

    std::string path = "/tmp/qkrm-rack-XXXXXX";

private:
    std::unique_ptr<backplane::Rack> _plant;
};
