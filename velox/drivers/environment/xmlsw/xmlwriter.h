// The site document's lines, in the very form that the platform knows: a tab for each level, and
// one before each attribute. Texts keep their bytes, which are GB2312.
#pragma once

#include <string>
#include <string_view>

namespace xmlsw {

class XmlWriter {
 public:
  void put(std::string_view text) { out_ += text; }
  void put_head(std::string_view head);
  void tag_start(std::string_view tag);
  void tag_sitedata(std::string_view tag, std::string_view id, std::string_view siteid);
  void tag_end(std::string_view tag);
  void tag_value_num(std::string_view tag, long code, float value, int status,
                     std::string_view simpletime);
  void tag_value(std::string_view tag, std::string_view value);

  const std::string& text() const { return out_; }

 private:
  void out_tabs() { out_.append(tabs_, '\t'); }
  void open(std::string_view tag);
  void attribute(std::string_view name, std::string_view value);

  std::string out_;
  int tabs_ = 0;
};

}  // namespace xmlsw
