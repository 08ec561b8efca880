/*
 * Checks that an HTTP reader finds the same messages however the bytes arrive, and that it finds
 * its way again after damage. A table of streams holds the expected messages and the number of
 * bytes that belong to none; Read feeds a stream in pieces and collects what comes out. The other
 * tests cover the end of a connection, the lookup of keys and headers, the work done for each byte
 * and randomly damaged streams.
 */
#include "stacks/http/reader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

namespace {

using http::Kind;
using Texts = std::vector<std::string>;

// Each message as "<path or status>|<body>", from a stream that comes in pieces of that size.
Texts Read(http::Reader& reader, std::string_view stream, std::size_t piece) {
  Texts seen;
  for (std::size_t at = 0; at < stream.size(); at += piece) {
    reader.receive(stream.substr(at, piece));
    // One piece can complete several messages, so the reader is emptied before the next. What is
    // still open at the end isn't listed, as finish is left to the caller.
    while (const auto m = reader.next()) {
      seen.push_back((m->status ? std::to_string(m->status) : m->path) + "|" + m->body);
    }
  }
  return seen;
}

struct Case {
  const char* what;
  Kind kind;
  std::string stream;
  Texts messages;
  // Bytes that belong to no message. For "cut head" these are 22 + 18 + 2 = 42, the request line,
  // the length header and "Ho".
  std::size_t lost = 0;
};

// 35 bytes long, which the length in "a request in a body" relies on.
const std::string kGet = "GET /api/b?k=1 HTTP/1.1\r\nHost:h\r\n\r\n";
const std::string kPost = "POST /api/a HTTP/1.1\r\n";
const std::string kOk = "HTTP/1.1 200 OK\r\n";

// clang-format off
const Case kCases[] = {
  {"merged", Kind::kRequests, kGet + kPost + "content-length: 2\r\n\r\nab\r\n" + kGet, {"/api/b|", "/api/a|ab", "/api/b|"}},
  {"empty body", Kind::kRequests, kPost + "Content-Length:0\r\n\r\n", {"/api/a|"}},
  {"bare line feeds", Kind::kRequests, "POST /api/a HTTP/1.1\nContent-Length:1\n\nx", {"/api/a|x"}},
  {"returns counted", Kind::kRequests, kPost + "Content-Length:6\r\n\r\n{\r\n}\r\n", {"/api/a|{\r\n}\r\n"}},
  {"returns not counted", Kind::kRequests, kPost + "Content-Length:4\r\n\r\n{\r\n\r\n}" + kGet, {"/api/a|{\r\n\r\n}", "/api/b|"}},
  {"no length", Kind::kRequests, kPost + "\r\n" + R"({"a":"}\"","b":[{}]})", {R"(/api/a|{"a":"}\"","b":[{}]})"}},
  {"no length, no body", Kind::kRequests, kPost + "\r\n" + kGet, {"/api/a|", "/api/b|"}},
  {"a request in a body", Kind::kRequests, kPost + "Content-Length:35\r\n\r\n" + kGet, {"/api/a|" + kGet}},
  {"noise", Kind::kRequests, "POSGE" + kGet, {"/api/b|"}, 5},
  {"another path", Kind::kRequests, "GET /apx HTTP/1.1\r\n\r\n" + kGet, {"/api/b|"}, 21},
  {"cut head", Kind::kRequests, kPost + "Content-Length:9\r\nHo" + kGet, {"/api/b|"}, 42},
  {"negative length", Kind::kRequests, kPost + "Content-Length:-1\r\n\r\n" + kGet, {"/api/b|"}, 43},
  {"too long", Kind::kRequests, kPost + "Content-Length:999\r\n\r\n" + kGet, {"/api/b|"}, 44},
  {"endless head", Kind::kRequests, kPost + std::string(300, 'x') + kGet, {"/api/b|"}, 322},
  {"bare", Kind::kBareRequests, " /api/a?k=1\r\n/api/b HTTP/1.1\r\nReferer:/api/c\r\n\r\n", {"/api/a|", "/api/b|"}},
  {"chunks", Kind::kResponses, kOk + "Transfer-Encoding: Chunked\r\n\r\n2;x\r\n{\"\r\nA\r\na\":\r\n12345\r\n0\r\nT:1\r\n\r\n", {"200|{\"a\":\r\n12345"}},
  {"bad chunk", Kind::kResponses, kOk + "Transfer-Encoding:chunked\r\n\r\nHTTP/1.1 204 No\r\n\r\n", {"204|"}, 46},
  {"interim", Kind::kResponses, "HTTP/1.1 100 Continue\r\n\r\n" + kOk + "Via: HTTP/1.1 100.0.0.1\r\n\r\n[]", {"200|[]"}},
};
// clang-format on

TEST(HttpReader, FindsTheSameMessagesHoweverTheStreamIsCut) {
  for (const Case& c : kCases) {
    for (std::size_t piece = 1; piece <= c.stream.size(); ++piece) {
      // With the limit of 200 the announced 999 bytes and the head with 300 x are given up, and
      // the request behind them is found.
      http::Reader reader({c.kind, "/api/", 200, true});
      ASSERT_EQ(Read(reader, c.stream, piece), c.messages) << c.what << ", pieces of " << piece;
      const http::Loss loss = reader.takeLoss();
      ASSERT_EQ(loss.bytes, c.lost) << c.what;
      // Bytes lost in one stretch count as one loss, even if they came in many pieces.
      ASSERT_EQ(loss.syncs, c.lost ? 1 : 0) << c.what;
    }
  }
}

TEST(HttpReader, TheEndOfTheConnectionEndsOnlyAMessageWithoutLength) {
  http::Reader reader({Kind::kResponses});
  EXPECT_THAT(Read(reader, kOk + "\r\n<a/>", 3), testing::IsEmpty());
  // Without a length this body could go on, so only the end of the connection completes it.
  EXPECT_EQ(reader.finish().value().body, "<a/>");
  // Three messages that are still incomplete: a byte short of its length, JSON with an open brace,
  // and a head that is cut. After each finish the same reader starts afresh.
  for (const char* cut : {"Content-Length:5\r\n\r\n<a/>", "\r\n{\"a\":", "Ser"}) {
    Read(reader, kOk + cut, 3);
    EXPECT_FALSE(reader.finish()) << cut;
  }
  Read(reader, kOk + "Content-Length:5\r\n\r\n", 3);
  // Without this the five bytes still awaited would be taken from the next response.
  reader.reset();
  EXPECT_EQ(Read(reader, kOk + "\r\n{}", 3), Texts{"200|{}"});
}

TEST(HttpMessage, KeysAndHeadersGoByWholeNames) {
  const http::Message m =
      http::ReadHead("GET /p?IOTGateNo=1&GateNo=a%26 b&e= HTTP/1.1\r\nX-Host: x\r\nHOST:h:80 \r\n");
  EXPECT_EQ(m.method, "GET");
  // The value is returned still escaped, so %26 can't be mistaken for the & between two keys. An
  // empty value differs from a missing key, as the next two lines show.
  EXPECT_EQ(m.key("GateNo"), "a%26 b");
  EXPECT_EQ(m.key("e"), "");
  EXPECT_FALSE(m.key("No"));
  EXPECT_EQ(m.header("Host"), "h:80");
  // An escape that is broken or cut short stays as it is.
  EXPECT_EQ(http::Unescape("a%26%zz%4"), "a&%zz%4");
  EXPECT_EQ(http::Escape("a-1 &\r\xE4"), "a-1%20%26%0D%E4");
}

// Else one caller stops the whole process.
TEST(HttpReader, EachByteIsReadAFewTimesWhateverCameBefore) {
  const auto many = [](std::string_view text, int times) {
    std::string all;
    while (times-- > 0) all += text;
    return all;
  };
  const std::string start = kPost + "Transfer-Encoding:chunked\r\n\r\n1f00\r\n";
  // Each stream is full of beginnings that come to nothing. A reader that went back to read
  // everything again from the next beginning would take steps by the square of the length.
  const std::pair<Kind, std::string> streams[] = {
      {Kind::kRequests, many("POST /api/", 1600) + "\r\nContent-Length: 999999999\r\n\r\n"},
      {Kind::kRequests, many(kPost, 3000)},
      {Kind::kRequests, many(start + kGet, 200)},
      {Kind::kBareRequests, many("/api/ HTTP/1.1 ", 3000)},
      {Kind::kResponses, many("HTTP/1.", 6000)},
  };
  for (const auto& [kind, stream] : streams) {
    http::Reader reader({kind, "/api/"});
    Read(reader, stream, 1460);
    EXPECT_LT(reader.steps(), 8 * stream.size()) << stream.substr(0, 40);
    reader.finish();
    Read(reader, "\r\n", 2);
    // However bad the stream was, the next good message is found, and only that one.
    EXPECT_EQ(Read(reader, kind == Kind::kResponses ? kOk + "\r\n{}" : kGet, 9).size(), 1);
  }
}

TEST(HttpReader, AMangledStreamReadsTheSameWholeAndInPieces) {
  // The fixed seed makes a failure repeat itself.
  std::mt19937 random(1);
  for (int round = 0; round < 3000; ++round) {
    const Case& c = kCases[random() % std::size(kCases)];
    // Doubled, so that damage in the first half still has a message behind it.
    std::string stream = c.stream + c.stream;
    for (int n = 0; n < 3; ++n) stream[random() % stream.size()] = static_cast<char>(random());
    // Both readers start out equal, so a difference can only come from the pieces.
    http::Reader whole({c.kind, "/api/", 200, true}), cut = whole;
    ASSERT_EQ(Read(whole, stream, stream.size()), Read(cut, stream, 1 + random() % 7)) << stream;
    ASSERT_EQ(whole.takeLoss().bytes, cut.takeLoss().bytes) << stream;
  }
}

}  // namespace
