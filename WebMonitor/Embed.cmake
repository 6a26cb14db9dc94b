# cmake -DFOLDER=... -DOUTPUT=... -P Embed.cmake: writes the files below FOLDER as a table in C++.

file(GLOB_RECURSE files RELATIVE ${FOLDER} ${FOLDER}/*)
foreach(file ${files})
    file(SIZE ${FOLDER}/${file} size)
    file(READ ${FOLDER}/${file} bytes HEX)
    string(REGEX REPLACE ".." "\\\\x\\0" bytes ${bytes})
    string(APPEND rows "        {\"/${file}\", {\"${bytes}\", ${size}}},\n")
endforeach()
file(WRITE ${OUTPUT} "#include \"site/Objects.h\"

std::span<const web::Object> web::objects() {
    static constexpr Object ALL[] = {\n${rows}    };
    return ALL;
}\n")
