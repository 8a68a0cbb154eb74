// One worker thread and the queue in front of it. Networks run here, away from
// the thread that fetches the DSP's blocks.
//
// One task runs, one more may wait, and every further one is refused at once: a
// late result is worth nothing to a call, so frames are dropped instead of piled
// up. A refused task never runs.
//
// Start, Stop and destruction belong to one thread, which is never the worker.
#pragma once

#include <pthread.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <list>
#include <mutex>
#include <utility>

#include "nn_offload/log.h"
#include "talkwell/export.h"

namespace queue_audio {

template <typename Element>
class TALKWELL_API BlockingQueue {
public:
    explicit BlockingQueue(uint32_t capacity) : capacity_(capacity) {}

    // False when the queue is full or stopped.
    bool Push(const Element& element, bool log_when_full)
    {
        const std::lock_guard guard(lock_);
        if (stopped_) {
            return false;
        }
        if (pending_.size() >= capacity_) {
            if (log_when_full) {
                kHandsfreeLog.info("queue is full return");
            }
            return false;
        }
        pending_.push_back(element);
        not_empty_.notify_one();
        return true;
    }

    // Waits for an element. False: the queue was stopped, and what `element` may
    // have got isn't to be used.
    bool Pop(Element& element)
    {
        std::unique_lock guard(lock_);
        while (pending_.empty() && !stopped_) {
            not_empty_.wait_for(guard, std::chrono::milliseconds(1000));
        }
        if (pending_.empty()) {
            return false;
        }
        element = std::move(pending_.front());
        pending_.pop_front();
        if (stopped_) {
            kHandsfreeLog.info("ISSTOP = %{public}d", 1);
        }
        return !stopped_;
    }

    void Stop()
    {
        kHandsfreeLog.info("begin to stop queue");
        {
            const std::lock_guard guard(lock_);
            stopped_ = true;
        }
        not_empty_.notify_all();
        kHandsfreeLog.info("stop queue succ");
    }

    // Removes every waiting element for which `matches` is true; false when there is none.
    bool Remove(const std::function<bool(const Element&)>& matches)
    {
        const std::lock_guard guard(lock_);
        return !stopped_ && pending_.remove_if(matches) > 0;
    }

    void Reopen()
    {
        const std::lock_guard guard(lock_);
        stopped_ = false;
    }

    void Clear()
    {
        std::list<Element> discarded;  // destroyed without the lock
        const std::lock_guard guard(lock_);
        discarded.swap(pending_);
    }

private:
    std::list<Element> pending_;
    std::mutex lock_;
    std::condition_variable not_empty_;
    uint32_t capacity_;
    bool stopped_ = false;
};

}  // namespace queue_audio

namespace thread_audio {

class TALKWELL_API TaskThreadPool {
public:
    using Task = std::function<void()>;

    // With 0 threads tasks are accepted, but never run; any other number means 1.
    explicit TaskThreadPool(unsigned threadNum);
    ~TaskThreadPool();
    TaskThreadPool(const TaskThreadPool&) = delete;
    TaskThreadPool& operator=(const TaskThreadPool&) = delete;

    bool Start();
    // Waits for the task that runs; the one that waits never runs.
    void Stop();

    bool AddTask(unsigned id, const Task& task);
    bool CancelTask(unsigned id);

private:
    bool CreateThread(pthread_t& thread);
    static void* StaticTaskThread(void* pool);
    void ThreadLoop();

    uint32_t thread_count_;
    queue_audio::BlockingQueue<std::pair<uint32_t, Task>> tasks_;
    std::list<pthread_t> threads_;
    std::mutex start_lock_;
    std::atomic<bool> started_ = false;
};

}  // namespace thread_audio
