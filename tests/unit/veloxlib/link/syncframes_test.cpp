/*
 * Cuts streams of bytes into frames and checks that the good ones come out whole, whatever damage
 * or noise lies around them. Frame() builds the bytes, append() feeds them in and next() gives out
 * frames until an empty one says that no more is ready. The reader doesn't know the sum: Read()
 * checks it and calls reject() before it asks again, so that bytes swallowed by a false frame are
 * searched anew.
 */
#include "link/syncframes.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

// One header byte holds the length; the last data byte is the sum of the others.
const SyncFrames::Rule kRule{1, [](const BYTE* h) { return std::size_t{h[0]}; }, 40};
const std::string kHead = "\xEB\x90\xEB\x90\xEB\x90";

// Frame("a") is the head, then 02 61 61: the length counts the sum as well as the text.
std::string Frame(const std::string& text) {
  BYTE sum = 0;
  for (char c : text) sum = static_cast<BYTE>(sum + static_cast<BYTE>(c));
  return kHead + static_cast<char>(text.size() + 1) + text + static_cast<char>(sum);
}

std::vector<std::string> Read(SyncFrames& frames) {
  std::vector<std::string> good;
  for (auto f = frames.next(); !f.empty(); f = frames.next()) {
    BYTE sum = 0;
    for (std::size_t i = 1; i + 1 < f.size(); ++i) sum = static_cast<BYTE>(sum + f[i]);
    // A length of 0 gives a frame of its length byte alone. That 0 would equal the empty sum, and
    // the text would then end before it begins, so the size is asked first.
    if (f.size() < 2 || sum != f.back())
      frames.reject();
    else
      good.emplace_back(f.begin() + 1, f.end() - 1);
  }
  return good;
}

using Texts = std::vector<std::string>;

TEST(SyncFrames, GoodFramesSurviveWhatStandsBetweenThem) {
  // The 15 bytes are the head, the length 34 and "this one". The 26 bytes still due reach into the
  // third frame behind it, so all three must be found again after the reject.
  const std::string cut = Frame("this one breaks off in the middle").substr(0, 15);
  const std::string wrong = Frame("bad").substr(0, 10) + "x";
  struct Case {
    const char* what;
    std::string stream;
    Texts texts;
  };
  const std::vector<Case> cases{
      {"merged", Frame("a") + Frame("b"), {"a", "b"}},
      {"noise before", "noise\xEB\x90" + Frame("a"), {"a"}},
      {"cut short", cut + Frame("a") + Frame("bb") + Frame("c"), {"a", "bb", "c"}},
      {"wrong sum", wrong + Frame("a"), {"a"}},
      {"length beyond the most", kHead + "\x29" + Frame("a"), {"a"}},
      {"a head inside the data", Frame("x" + kHead + "y") + Frame("a"), {"x" + kHead + "y", "a"}},
      {"head begun twice", "\xEB\x90" + Frame("a"), {"a"}},
      {"empty", Frame(""), {""}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    SyncFrames whole(kRule);
    whole.append(c.stream.data(), c.stream.size());
    EXPECT_EQ(Read(whole), c.texts);
    SyncFrames single(kRule);
    Texts texts;
    for (char byte : c.stream) {
      EXPECT_EQ(single.append(&byte, 1), 1U);
      for (auto& t : Read(single)) texts.push_back(t);
    }
    EXPECT_EQ(texts, c.texts);
  }
}

// Wherever the stream is cut: data that ends like a head, before the next one, stays data.
TEST(SyncFrames, DataMayEndLikeAHead) {
  SyncFrames::Rule rule = kRule;
  rule.headEndsFrame = true;
  // Four pairs EB 90 stand in a row here, and only the last three are the head. "a" is a literal
  // of its own because "\x01a" would be one escape.
  const std::string stream = kHead + "\x02\xEB\x90" + kHead + "\x01" + "a";
  for (std::size_t cut = 0; cut <= stream.size(); ++cut) {
    SyncFrames frames(rule);
    Texts texts;
    for (const std::string& part : {stream.substr(0, cut), stream.substr(cut)}) {
      frames.append(part.data(), part.size());
      for (auto f = frames.next(); !f.empty(); f = frames.next())
        texts.emplace_back(f.begin() + 1, f.end());
    }
    EXPECT_EQ(texts, (Texts{"\xEB\x90", "a"})) << "cut at " << cut;
  }
}

TEST(SyncFrames, LongStreamNeverStops) {
  SyncFrames frames(kRule);
  std::string stream;
  // Texts of 0 to 38 bytes give lengths of 1 to 39, within the 40 of kRule.
  for (int i = 0; i < 500; ++i) stream += Frame(std::string(static_cast<std::size_t>(i % 39), 'z'));
  std::size_t seen = 0;
  for (std::size_t at = 0; at < stream.size();) {
    // append() may take less than it is offered, so the loop goes on from what it took, and Read()
    // empties the reader in between.
    at += frames.append(stream.data() + at, stream.size() - at);
    seen += Read(frames).size();
  }
  EXPECT_EQ(seen, 500U);
}

}  // namespace
