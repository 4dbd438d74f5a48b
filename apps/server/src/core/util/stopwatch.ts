/**
 * Loaded ahead of a program, this ends the process after `STOPWATCH_MS`, also when a loop keeps it from its timers, and
 * when whoever started it is long gone.
 */
import { isMainThread, Worker } from 'node:worker_threads'

if (isMainThread) new Worker(new URL(import.meta.url), { execArgv: [] }).unref()
else setTimeout(() => process.kill(process.pid, 'SIGKILL'), Number(process.env.STOPWATCH_MS))
