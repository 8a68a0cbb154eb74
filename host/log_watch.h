// Reads the library's log. To keep a call alive the library passes the sound by
// when a parameter set is missing or refused, and tells only its log; whoever tunes
// a phone must hear of it.
#pragma once

#include <set>
#include <string>

class LogWatch {
public:
    LogWatch();
    ~LogWatch();
    LogWatch(const LogWatch&) = delete;
    LogWatch& operator=(const LogWatch&) = delete;

    // Throws std::runtime_error with one clear line when the log so far shows that the
    // call isn't processed as the phone's files say.
    void check() const;

    // A line for each network that stays off for want of its weights, and for each slip in the sets' values.
    const std::set<std::string>& warnings() const { return warnings_; }
    int parameter_set() const { return set_; }
    int algorithm_rate() const { return rate_; }      // Hz
    int microphones() const { return microphones_; }  // that the set listens to

private:
    void read(const std::string& text, bool is_error);

    std::string problem_;  // the first one
    std::string last_error_;
    std::set<std::string> warnings_;
    bool file_unreadable_ = false;
    int set_ = -1;
    int rate_ = 0;
    int microphones_ = 0;
};
