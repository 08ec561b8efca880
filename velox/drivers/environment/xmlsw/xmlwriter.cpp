#include "drivers/environment/xmlsw/xmlwriter.h"

#include "base/text/format.h"

namespace xmlsw {

void XmlWriter::open(std::string_view tag) {
  out_tabs();
  out_.append("<").append(tag);
}

void XmlWriter::attribute(std::string_view name, std::string_view value) {
  out_.append("\t").append(name).append("=\"");
  for (const char& c : value)
    put(c == '&' ? "&amp;" : c == '<' ? "&lt;" : c == '"' ? "&quot;" : std::string_view(&c, 1));
  put("\"");
}

void XmlWriter::put_head(std::string_view head) { out_.append("<?").append(head).append("?>\n"); }

void XmlWriter::tag_start(std::string_view tag) {
  open(tag);
  put(">\n");
  ++tabs_;
}

void XmlWriter::tag_sitedata(std::string_view tag, std::string_view id, std::string_view siteid) {
  open(tag);
  attribute("EMGUID", id);
  attribute("SiteId", siteid);
  attribute("xmlns:xsi", "http://www.w3.org/2001/XMLSchema-instance");
  put(">\n");
  ++tabs_;
}

void XmlWriter::tag_end(std::string_view tag) {
  --tabs_;
  out_tabs();
  out_.append("</").append(tag).append(">\n");
}

void XmlWriter::tag_value_num(std::string_view tag, long code, float value, int status,
                              std::string_view simpletime) {
  open(tag);
  attribute("Code", std::to_string(code));
  attribute("Value", Format("%f", static_cast<double>(value)));
  attribute("Status", std::to_string(status));
  attribute("SamplingTime", simpletime);
  put("\t/>\n");
}

void XmlWriter::tag_value(std::string_view tag, std::string_view value) {
  open(tag);
  attribute("value", value);
  put("\t/>\n");
}

}  // namespace xmlsw
