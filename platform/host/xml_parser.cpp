// libaudio_xml_parser.so: reads the elements of an XML file one by one, in the
// order in which they stand in the file.
#include "platform/xml_parser.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <new>
#include <pugixml.hpp>
#include <string>
#include <string_view>
#include <vector>

#include "platform/host/phone_hooks.h"

namespace {

constexpr int kFailed = -1;

struct Document {
    pugi::xml_document tree;
    pugi::xml_node current;  // null: before the first element
    pugi::xml_node found;    // what `find` found last: the limit of `next_item`
    bool undelivered;        // `find` went to the current element, `next` hasn't given it out yet
};

// A caller's record holds nothing but the document's address. It may lie at any
// address itself.
Document* document_of(const audio_utils_doc_t* doc)
{
    Document* document = nullptr;
    if (doc != nullptr) {
        std::memcpy(&document, doc->opaque, sizeof document);
    }
    return document;
}

void set_document(audio_utils_doc_t* doc, Document* document)
{
    std::memcpy(doc->opaque, &document, sizeof document);
}

// The node after this one, in the order of the file, inside `top`; null at the end.
pugi::xml_node following(pugi::xml_node node, pugi::xml_node top)
{
    if (node.first_child()) {
        return node.first_child();
    }
    while (node && node != top && !node.next_sibling()) {
        node = node.parent();
    }
    return node == top ? pugi::xml_node() : node.next_sibling();
}

// The first element after `node` that the query asks for.
pugi::xml_node search(pugi::xml_node node, pugi::xml_node top, const char* query)
{
    if (query == nullptr || std::strncmp(query, "-T", 2) != 0) {
        return {};
    }
    do {
        node = following(node, top);
    } while (node && (node.type() != pugi::node_element || std::strcmp(node.name(), query + 2) != 0));
    return node;
}

int open_file(const char* path, audio_utils_doc_t* doc)
{
    if (path == nullptr || doc == nullptr) {
        return kFailed;
    }
    auto* document = new (std::nothrow) Document{};
    if (document == nullptr) {
        return kFailed;
    }
    if (!document->tree.load_file(phone::host_path(path).c_str())) {
        delete document;
        return kFailed;
    }
    set_document(doc, document);
    return 0;
}

void close_file(audio_utils_doc_t* doc)
{
    if (Document* document = document_of(doc)) {
        delete document;
        set_document(doc, nullptr);
    }
}

int find(audio_utils_doc_t* doc, const char* query)
{
    Document* document = document_of(doc);
    if (document == nullptr) {
        return kFailed;
    }
    document->current = document->found = search(document->tree, document->tree, query);
    document->undelivered = !document->current.empty();
    return document->undelivered ? 0 : kFailed;
}

// Goes on only when there is such an element, so that a failed call changes nothing.
int go_on(Document& document, pugi::xml_node next)
{
    if (!next) {
        return kFailed;
    }
    document.current = next;
    document.undelivered = false;
    return 0;
}

int next(audio_utils_doc_t* doc, const char* query)
{
    Document* document = document_of(doc);
    if (document == nullptr || query == nullptr) {
        return kFailed;
    }
    const pugi::xml_node current = document->current;
    if (document->undelivered && std::string("-T") + current.name() == query) {
        return go_on(*document, current);
    }
    return go_on(*document, search(current ? current : document->tree, document->tree, query));
}

int next_item(audio_utils_doc_t* doc, const char* query)
{
    Document* document = document_of(doc);
    if (document == nullptr || !document->found) {
        return kFailed;
    }
    // `next` may have left the found element: nothing of it follows then.
    pugi::xml_node outer = document->current;
    while (outer && outer != document->found) {
        outer = outer.parent();
    }
    return outer ? go_on(*document, search(document->current, document->found, query)) : kFailed;
}

const char* attribute(const audio_utils_doc_t* doc, const char* name)
{
    const Document* document = document_of(doc);
    if (document == nullptr || name == nullptr) {
        return nullptr;
    }
    const pugi::xml_attribute found = document->current.attribute(name);
    return found ? found.value() : nullptr;
}

int get_text(audio_utils_doc_t* doc, const char* name, char** value, int* length)
{
    const char* text = attribute(doc, name);
    if (text == nullptr || value == nullptr || length == nullptr) {
        return kFailed;
    }
    const size_t size = std::strlen(text);
    if (size > static_cast<size_t>(std::numeric_limits<int>::max())) {
        return kFailed;
    }
    auto* copy = static_cast<char*>(std::malloc(size + 1));
    if (copy == nullptr) {
        return kFailed;
    }
    std::memcpy(copy, text, size + 1);
    *value = copy;
    *length = static_cast<int>(size);
    return 0;
}

// A whole decimal number, with blanks around it.
bool read_number(std::string_view text, int& number)
{
    const std::string_view blanks = " \t\r\n";
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    text = text.substr(0, text.find_last_not_of(blanks) + 1);
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    return error == std::errc() && end == text.data() + text.size();
}

int get_int_list(audio_utils_doc_t* doc, const char* name, int** values, int* count)
{
    const char* text = attribute(doc, name);
    if (text == nullptr || values == nullptr || count == nullptr) {
        return kFailed;
    }
    std::vector<int> numbers;
    std::string_view rest = text;
    while (true) {
        const size_t comma = rest.find(',');
        if (!read_number(rest.substr(0, comma), numbers.emplace_back())) {
            return kFailed;
        }
        if (comma == std::string_view::npos) {
            break;
        }
        rest.remove_prefix(comma + 1);
    }
    auto* copy = static_cast<int*>(std::malloc(numbers.size() * sizeof(int)));
    if (copy == nullptr) {
        return kFailed;
    }
    std::memcpy(copy, numbers.data(), numbers.size() * sizeof(int));
    *values = copy;
    *count = static_cast<int>(numbers.size());
    return 0;
}

int get_int(audio_utils_doc_t* doc, const char* name, int* value)
{
    const char* text = attribute(doc, name);
    int number = 0;
    if (text == nullptr || value == nullptr || !read_number(text, number)) {
        return kFailed;
    }
    *value = number;
    return 0;
}

// Nothing to undo. The table stays: its owner still needs the handle in it.
void deinit(audio_utils_lib_t*) {}

}  // namespace

extern "C" PHONE_API int open_audio_utils_lib(audio_utils_lib_t* lib)
{
    if (lib == nullptr) {
        return kFailed;
    }
    lib->deinit = deinit;
    lib->open = open_file;
    lib->close = close_file;
    lib->find = find;
    lib->next = next;
    lib->next_item = next_item;
    lib->get_text = get_text;
    lib->get_int_list = get_int_list;
    lib->get_int = get_int;
    return 0;
}
