// Room for the crash handler when a thread's own stack is what has run out.
#pragma once

#include <csignal>
#include <cstddef>
#include <memory>

namespace bsp {

/// The sanitizers report crashes themselves and have signal stacks of their own.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
inline constexpr bool HANDLES_CRASHES = false;
#else
inline constexpr bool HANDLES_CRASHES = true;
#endif

/// The calling thread's, for the life of the object.
class SignalStack {
public:
    SignalStack() { use(0); }
    ~SignalStack() { use(SS_DISABLE); }
    SignalStack(const SignalStack&) = delete;
    SignalStack& operator=(const SignalStack&) = delete;

private:
    void use(int flags) {
        const stack_t stack{.ss_sp = _memory, .ss_flags = flags, .ss_size = sizeof _memory};
        if (HANDLES_CRASHES)
            sigaltstack(&stack, nullptr);
    }
    alignas(16) std::byte _memory[64 * 1024];
};

/// Gives one to a thread that the kernel has not created, for the rest of its life.
inline void provideSignalStack() {
    thread_local const auto stack = std::make_unique<SignalStack>();
}

} // namespace bsp
