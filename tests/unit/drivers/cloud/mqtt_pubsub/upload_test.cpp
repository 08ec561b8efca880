// The HTTP uploads against a server that keeps what it gets. SFTP is tried in the process test.
#include "drivers/cloud/mqtt_pubsub/upload.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>

#include <future>

#include "support/filetest.h"

namespace {

using testing::HasSubstr;

// Runs the two HTTP uploads against a server on the loopback address that takes one connection,
// and checks the raw request. Posted listens, starts the upload on a second thread, reads the
// request on its own, answers with 200 and returns what it read. The caller says which text ends
// the request, as nothing else stops the reading but a closed connection.
class Upload : public FileTest {
 protected:
  // What `send` posts to its address, which is answered once `last` has come.
  static std::string Posted(const std::string& last, const std::function<int(std::string)>& send) {
    // Keeps a proxy named in the environment from getting the request.
    setenv("no_proxy", "*", 1);
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    auto* any = reinterpret_cast<sockaddr*>(&address);
    // The port is still 0 here, so the system picks a free one, and getsockname writes it into
    // address for the URL.
    if (bind(listener, any, size) || listen(listener, 1) || getsockname(listener, any, &size))
      return "no server";
    auto result =
        std::async(std::launch::async, send,
                   "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/logs");
    const int client = accept(listener, nullptr, nullptr);
    std::string request;
    // A client that waits for its answer keeps the connection open, so reading to the end of the
    // stream would block both sides.
    for (char c; !request.ends_with(last) && read(client, &c, 1) == 1;) request += c;
    const std::string_view reply = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n";
    EXPECT_EQ(write(client, reply.data(), reply.size()), std::ssize(reply));
    EXPECT_EQ(result.get(), 0);
    close(client);
    close(listener);
    return request;
  }
};

TEST_F(Upload, AsTheBodyOfAPost) {
  Write("/day.log", "one line\n");
  const std::string request = Posted("one line\n", [this](const std::string& url) {
    return pubsub::fileupload(root_ + "/day.log", url);
  });
  EXPECT_THAT(request, testing::StartsWith("POST /logs "));
  EXPECT_THAT(request, HasSubstr("Content-Length: 9\r\n"));
  EXPECT_EQ(pubsub::fileupload(root_ + "/none.log", "http://127.0.0.1:1/"), 1);
}

TEST_F(Upload, AsAForm) {
  Write("/day.log", "one line\n");
  // A multipart body ends with its boundary, two hyphens and a line break.
  const std::string request = Posted("--\r\n", [this](const std::string& url) {
    return pubsub::curl_postfile(root_ + "/day.log", url);
  });
  EXPECT_THAT(request, HasSubstr("name=\"file\"; filename=\"day.log\""));
  EXPECT_THAT(request, HasSubstr("\r\n\r\none line\n"));
  EXPECT_THAT(request, HasSubstr("name=\"file\"\r\n\r\n" + root_ + "/day.log\r\n"));
  EXPECT_THAT(request, HasSubstr("name=\"submit\"\r\n\r\nsubmit\r\n"));
}

}  // namespace
