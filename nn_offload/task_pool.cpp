/*
 * Runs queued tasks on at most one pthread, which Start creates and Stop joins. AddTask queues a
 * task with its id; the worker's loop pops it and calls it outside the queue's lock, and until
 * then CancelTask can take it back. Two flags steer the worker: started_ keeps the loop going, and
 * the queue's own flag ends a wait in Pop. Start sets both before it creates the thread.
 */
#include "nn_offload/task_pool.h"

// In full, so that the library shows the queue's calls, too.
template class queue_audio::BlockingQueue<std::pair<uint32_t, thread_audio::TaskThreadPool::Task>>;

namespace thread_audio {

namespace {

// Counts waiting tasks alone: Pop takes a task out before it runs, which frees the place for the
// next.
constexpr uint32_t kWaitingTasks = 1;
constexpr const NnLog& kLog = kHandsfreeLog;

}  // namespace

TaskThreadPool::TaskThreadPool(unsigned threadNum) : thread_count_(threadNum), tasks_(kWaitingTasks)
{
    kLog.info("construction begin threadNum = %{public}d inited = %{public}d", static_cast<int>(threadNum), 0);
}

TaskThreadPool::~TaskThreadPool()
{
    kLog.info("TaskThreadPool destroy function end");
    Stop();
}

bool TaskThreadPool::Start()
{
    kLog.info("TaskThreadPool start enter");
    if (started_) {
        return true;
    }
    {
        const std::lock_guard guard(start_lock_);
        started_ = true;
    }
    if (thread_count_ != 0) {
        thread_count_ = 1;
    }
    tasks_.Reopen();  // before the worker looks: it would spin on a stopped queue
    for (uint32_t i = 0; i < thread_count_; ++i) {
        pthread_t thread;
        if (!CreateThread(thread)) {
            kLog.error("Start task thread[%{public}u] failed.", i);
            // started_ is already true here, so this takes the full way: it closes the queue and
            // joins what was created.
            Stop();
            return false;
        }
        threads_.push_back(thread);
    }
    kLog.info("TaskThreadPool start end");
    return true;
}

void TaskThreadPool::Stop()
{
    kLog.info("TaskThreadPool stop enter");
    if (started_) {
        {
            const std::lock_guard guard(start_lock_);
            // Must come before the queue stops: Pop then returns false at once, and a worker that
            // still saw true would spin.
            started_ = false;
        }
        tasks_.Stop();
        tasks_.Clear();
        for (const pthread_t thread : threads_) {
            kLog.info("begin to pthread_join");
            pthread_join(thread, nullptr);
        }
        threads_.clear();
    }
    tasks_.Clear();  // what a pool took that never ran isn't for its next start
    kLog.info("TaskThreadPool stop end");
}

bool TaskThreadPool::AddTask(unsigned id, const Task& task)
{
    return tasks_.Push({id, task}, true);
}

bool TaskThreadPool::CancelTask(unsigned id)
{
    return tasks_.Remove([id](const std::pair<uint32_t, Task>& waiting) { return waiting.first == id; });
}

bool TaskThreadPool::CreateThread(pthread_t& thread)
{
    kLog.info("create thread begin");
    const int error = pthread_create(&thread, nullptr, StaticTaskThread, this);
    if (error != 0) {
        kLog.error("pthread_create ret = %{public}d", error);
    }
    return error == 0;
}

void* TaskThreadPool::StaticTaskThread(void* pool)
{
    static_cast<TaskThreadPool*>(pool)->ThreadLoop();
    return nullptr;
}

void TaskThreadPool::ThreadLoop()
{
    kLog.info("TaskThreadPool::ThreadLoop start.");
    while (started_) {
        // New in each round, so what a finished task captured is destroyed before the next wait.
        std::pair<uint32_t, Task> task;
        if (tasks_.Pop(task)) {
            task.second();
        }
    }
    kLog.info("TaskThreadPool::ThreadLoop end.");
}

}  // namespace thread_audio
