/*
 * Checks the pool and its queue from outside, through return values, log lines and what the tasks
 * themselves record. Promises hold a task at a known point, so that the results don't depend on
 * how fast the worker is. Where no worker is wanted, a pool with 0 threads or the bare queue does.
 */
#include "nn_offload/task_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <vector>

#include "platform/host/test_phone.h"

using queue_audio::BlockingQueue;
using thread_audio::TaskThreadPool;

TEST(TaskPool, RunsOneTaskKeepsOneAndRefusesTheRest)
{
    phone::TestPhone phone;
    // Asks for 4 and gets one worker; with more, task 2 would start at once and task 3 would find
    // a place.
    TaskThreadPool pool(4);
    ASSERT_TRUE(pool.Start());
    ASSERT_TRUE(pool.Start());  // changes nothing

    std::promise<void> begun, go_on;
    std::promise<int> second;
    ASSERT_TRUE(pool.AddTask(1, [&] {
        begun.set_value();
        go_on.get_future().wait();
    }));
    // Until the worker has taken task 1 out, it fills the only place and task 2 would be refused.
    begun.get_future().wait();
    EXPECT_TRUE(pool.AddTask(2, [&] { second.set_value(2); }));
    EXPECT_FALSE(phone.logged("queue is full return"));
    EXPECT_FALSE(pool.AddTask(3, [&] { FAIL() << "a refused task runs"; }));
    EXPECT_TRUE(phone.logged("queue is full return"));
    go_on.set_value();
    EXPECT_EQ(second.get_future().get(), 2);
}

TEST(TaskPool, StopEndsTheRunningTaskAndDiscardsTheWaitingOne)
{
    phone::TestPhone phone;
    TaskThreadPool pool(1);
    pool.Stop();  // never started: nothing happens
    ASSERT_TRUE(pool.Start());

    std::promise<void> begun;
    std::atomic<bool> ended = false, stopping = false;
    ASSERT_TRUE(pool.AddTask(1, [&] {
        begun.set_value();
        // The line is logged after the queue has stopped, so the task can only end while Stop is
        // under way. That `ended` is true afterwards shows that Stop waited for it.
        while (!phone.logged("stop queue succ")) {
            std::this_thread::yield();
        }
        ended = true;
    }));
    begun.get_future().wait();
    ASSERT_TRUE(pool.AddTask(2, [&] { stopping = true; }));
    pool.Stop();
    EXPECT_TRUE(ended);
    EXPECT_FALSE(stopping) << "a discarded task ran";

    phone.clear_log();
    EXPECT_FALSE(pool.AddTask(3, [] {}));
    // A stopped queue refuses before it looks at its length, so it doesn't claim to be full.
    EXPECT_TRUE(phone.log().empty());

    ASSERT_TRUE(pool.Start());
    std::promise<void> again;
    EXPECT_TRUE(pool.AddTask(4, [&] { again.set_value(); }));
    EXPECT_EQ(again.get_future().wait_for(std::chrono::seconds(10)), std::future_status::ready);
}

TEST(TaskPool, CancelsByIdWhatHasNotBegun)
{
    TaskThreadPool pool(0);  // no worker: tasks only wait
    ASSERT_TRUE(pool.Start());
    ASSERT_TRUE(pool.AddTask(7, [] {}));
    EXPECT_FALSE(pool.CancelTask(8));
    EXPECT_TRUE(pool.CancelTask(7));
    // Fits only because the cancelled task gave up the single place.
    EXPECT_TRUE(pool.AddTask(9, [] {}));
}

TEST(BlockingQueue, RemovesAllThatMatchAndGivesNothingOutOnceStopped)
{
    phone::TestPhone phone;
    BlockingQueue<int> queue(4);
    for (const int element : {1, 2, 3, 4}) {
        ASSERT_TRUE(queue.Push(element, true));
    }
    const std::function<bool(const int&)> even = [](const int& element) { return element % 2 == 0; };
    EXPECT_TRUE(queue.Remove(even));
    EXPECT_FALSE(queue.Remove(even));

    int element = 0;
    EXPECT_TRUE(queue.Pop(element));
    EXPECT_EQ(element, 1);
    queue.Stop();
    EXPECT_FALSE(queue.Remove([](const int&) { return true; }));
    EXPECT_FALSE(queue.Push(5, true));
    EXPECT_FALSE(queue.Pop(element));  // takes the 3 away
    EXPECT_TRUE(phone.logged("ISSTOP = 1"));
    phone.clear_log();
    // Empty and stopped: returns at once, without the line that goes with a discarded element.
    EXPECT_FALSE(queue.Pop(element));
    EXPECT_TRUE(phone.log().empty());
}
