// How pages name files: a path token is the URL-safe Base64 of a path's bytes below the user's
// root, so any name can stand in a link or a form. Links carry plain paths wherever these are
// UTF-8.
#pragma once

#include <string>
#include <string_view>

namespace zarn::storage {

std::string path_token(std::string_view relative_path);
std::string detok(std::string_view token);  // ValueError for what is no token; "" gives ""
std::string browse_href(std::string_view relative_path);
std::string download_href(std::string_view relative_path);

// Below the user's root, "" for the root itself; the path as it is when it lies elsewhere.
std::string rel_path(const std::string& path);

// The name a client sent, made safe for a file: "My_Report.pdf". May end up empty.
std::string secure_filename(std::string_view name);
// The same for what is uploaded, but where more than accents would be lost, or nothing be left in front of
// the extension, the name stays as people gave it: "Договор 2.docx". Empty for "..." and the like.
std::string upload_name(std::string_view name);

}  // namespace zarn::storage
