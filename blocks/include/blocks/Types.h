// The block types, in the order of their numbers. Each is defined beside its core.
#pragma once

#include <blocks/BlockType.h>

namespace blocks {

// Gives the rest of the program access to one constant BlockType object for each kind of block,
// without showing what is in it. A const object at namespace scope is private to its source file
// by default, so extern is what makes every user refer to the same definition. With no initialiser
// in sight, other files can take an address or read a value at run time, but cannot use the
// contents in a constant expression.
extern const BlockType kResourceBlock;
extern const BlockType kAoBlock;
extern const BlockType kAiBlock;
extern const BlockType kPidBlock;
extern const BlockType kDensBlock;
extern const BlockType kOsdlBlock;
extern const BlockType kApidBlock;
extern const BlockType kDiagBlock;
extern const BlockType kEpidBlock;
extern const BlockType kDoBlock;
extern const BlockType kDiBlock;
extern const BlockType kFfetBlock;
extern const BlockType kStepBlock;
extern const BlockType kPulBlock;
extern const BlockType kHcBlock;
extern const BlockType kTempBlock;
extern const BlockType kIdshBlock;
extern const BlockType kMbcfBlock;
extern const BlockType kMbssBlock;
extern const BlockType kAequBlock;
extern const BlockType kLcfBlock;
extern const BlockType kFmthBlock;
extern const BlockType kPredBlock;
extern const BlockType kTfBlock;
extern const BlockType kCtrwBlock;
extern const BlockType kEcharBlock;
extern const BlockType kEaalmBlock;
extern const BlockType kEspgBlock;
// An identifier cannot begin with a digit, so the k in front is needed here for the name to
// compile.
extern const BlockType k1131Block;
extern const BlockType kSarthBlock;
extern const BlockType kSspltBlock;
extern const BlockType kScharBlock;
extern const BlockType kSintgBlock;
extern const BlockType kSaalmBlock;
extern const BlockType kSiselBlock;
extern const BlockType kSspgBlock;
extern const BlockType kStimeBlock;
extern const BlockType kSllagBlock;
extern const BlockType kSmdoBlock;
extern const BlockType kSmaoBlock;
extern const BlockType kSmdiBlock;
extern const BlockType kSmaiBlock;
extern const BlockType kAdtBlock;
extern const BlockType kDdtBlock;
extern const BlockType kEaiBlock;
extern const BlockType kTbhBlock;

} // namespace blocks
