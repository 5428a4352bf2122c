/*
 * Hands searches one by one to a worker thread and turns its messages back into promises.
 * `current` is the search being waited for and `running` the worker, which is kept between
 * searches. Each way to give up, be it a time limit, an abort, idleness or disposal, goes through
 * `stop`, which ends the thread and rejects the waiting search; the next search starts a new one.
 */
import { Worker } from 'node:worker_threads'
import { CancellationError, throwIfCancelled } from '#common/async/cancellation.ts'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import type { DiffSearchMatch } from '#common/git/diffs.ts'
import { entryFile } from '#backend/foundation/entries.ts'
import { GitCommandError } from '../errors/git-command-error.ts'
import { parseDiffSearchReply, type DiffSearchJob } from './search-replies.ts'

const searchLimitMs = 10_000
/** Most searches end sooner than a new worker would start, so one that nobody waits for gets this long. */
const abandonedLimitMs = 250
/**
 * Must stay longer than `searchLimitMs`, since this timer also runs during a search and would
 * cancel it.
 */
const workerIdleMs = 2 * 60_000

/** Runs one search at a time in the diff-search worker, which is started when needed and ended when it is stuck. */
export interface SearchThread {
  search(job: Omit<DiffSearchJob, 'id'>, signal: AbortSignal): Promise<DiffSearchMatch[]>
  dispose(): void
}

export function createSearchThread(): SearchThread {
  const queue = createKeyedQueue()
  let running: { worker: Worker; idle: NodeJS.Timeout } | undefined
  let current: (PromiseWithResolvers<DiffSearchMatch[]> & { id: number }) | undefined
  let lastId = 0

  function stop(reason: unknown): void {
    clearTimeout(running?.idle)
    void running?.worker.terminate()
    // Cleared before the worker's `exit` event arrives, so that its listener doesn't take this for
    // a crash and stop a successor.
    running = undefined
    current?.reject(reason)
  }

  function start() {
    const worker = new Worker(entryFile('diff-search'))
    worker.on('message', (message) => {
      const reply = parseDiffSearchReply(message)
      if (!current || reply?.id !== current.id) return
      if (reply.type === 'found') current.resolve(reply.files)
      else current.reject(new Error(reply.message))
    })
    worker.on('error', (err) => running?.worker === worker && stop(err))
    worker.on('exit', () => running?.worker === worker && stop(new Error('The diff search worker ended')))
    // A waiting worker doesn't keep the process alive.
    worker.unref()
    return { worker, idle: setTimeout(() => stop(new CancellationError()), workerIdleMs).unref() }
  }

  async function run(job: Omit<DiffSearchJob, 'id'>, signal: AbortSignal): Promise<DiffSearchMatch[]> {
    // A search that was cancelled while it queued starts no worker.
    throwIfCancelled(signal)
    running ??= start()
    running.idle.refresh()
    current = { id: ++lastId, ...Promise.withResolvers<DiffSearchMatch[]>() }
    running.worker.postMessage({ ...job, id: current.id } satisfies DiffSearchJob, [])

    const tooSlow = () => stop(new GitCommandError('SEARCH_TOO_SLOW', 'This pattern is too slow to search the changes'))
    const timers = [setTimeout(tooSlow, searchLimitMs)]
    // An abort leaves the worker a short time to finish. If it does, it lives on for the next
    // search.
    const abandon = () => timers.push(setTimeout(() => stop(new CancellationError()), abandonedLimitMs))
    signal.addEventListener('abort', abandon)
    try {
      return await current.promise
    } finally {
      current = undefined
      signal.removeEventListener('abort', abandon)
      // A timer left over would end the worker in the middle of the next search.
      timers.forEach(clearTimeout)
    }
  }

  return {
    // The same key for all searches puts them in one line, which `current` relies on, as it holds
    // only one.
    search: (job, signal) => queue.run('', () => run(job, signal)),
    dispose: () => stop(new CancellationError()),
  }
}
