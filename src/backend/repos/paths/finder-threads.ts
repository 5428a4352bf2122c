/*
 * Spreads the work of a file finder over a few worker threads and merges their answers. `ask`
 * groups the places by a hash of their root, runs each group on its thread and restarts the idle
 * timer when done. A thread starts its worker with the first request, and again after a stop or a
 * crash. Requests wait in a map by id until the reply comes, which is how a dead worker's requests
 * can be sent once more.
 */
import { hash } from 'node:crypto'
import { availableParallelism } from 'node:os'
import { Worker } from 'node:worker_threads'
import { entryFile } from '#backend/foundation/entries.ts'
import { compareFound, maxFoundFiles, type FileFinder, type FoundFile, type SearchedPlace } from './file-finder.ts'
import type { FinderReply, FinderRequest } from './finder-worker.ts'

/** Some hundred bytes each. */
const maxPaths = 2_000_000
const mostThreads = 4
const idleMs = 5 * 60_000

/**
 * A file finder that is spread over threads, by worktree: each of them asks the disk for thousands of folders. What they know
 * goes when nobody has searched for a while, which `onIdle` tells.
 */
export function createFinderThreads({ onIdle }: { onIdle: () => void }): FileFinder & { dispose(): void } {
  // Half of the available cores, between one and four: 8 give 4 threads, 6 give 3, and a single
  // one still gives 1. The paths are divided among them, so 4 threads may hold 500,000 each.
  const count = Math.max(1, Math.min(mostThreads, availableParallelism() >> 1))
  const threads = Array.from({ length: count }, () => createFinderThread({ maxPaths: Math.floor(maxPaths / count) }))
  let idle: NodeJS.Timeout | undefined

  const stop = () => threads.forEach((thread) => thread.stop(new Error('The search for files ended')))
  function stopIfIdle() {
    // One request may have set the timer while another is still running. No new timer is needed
    // here, as the running one sets it when it ends.
    if (threads.some((thread) => thread.isBusy())) return
    stop()
    onIdle()
  }

  // Gives one answer for each thread that got places, and none for an empty list. If one thread's
  // group fails, the whole request fails.
  async function ask<Answer>(
    places: readonly SearchedPlace[],
    run: (thread: FinderThread, places: SearchedPlace[]) => Promise<Answer>,
  ): Promise<Answer[]> {
    clearTimeout(idle)
    // A worktree stays with the thread that knows it.
    const groups = Map.groupBy(places, ({ root }) => parseInt(hash('sha1', root).slice(0, 8), 16) % count)
    try {
      return await Promise.all([...groups].map(([at, group]) => run(threads[at]!, group)))
    } finally {
      // Another request may have ended and set its timer meanwhile. Without clearing it, two
      // timers would run and only the later one could still be cancelled.
      clearTimeout(idle)
      idle = setTimeout(stopIfIdle, idleMs).unref()
    }
  }

  return {
    async prepare(places) {
      const answers = await ask(places, (thread, group) => thread.run('prepare', group))
      return {
        truncated: answers.some(({ truncated }) => truncated),
        unread: answers.flatMap(({ unread }) => unread),
        read: answers.flatMap(({ read }) => read),
      }
    },
    async search(places, query, options) {
      const answers = await ask(places, (thread, group) => thread.run('search', group, query, options))
      return {
        matches: mergeMatches(
          answers.flatMap(({ matches }) => matches),
          places,
        ),
        truncated: answers.some(({ truncated }) => truncated),
      }
    },
    dispose: () => {
      clearTimeout(idle)
      stop()
    },
  }
}

/** A file that lies in two of the places is that of the first. */
function mergeMatches(matches: readonly FoundFile[], places: readonly SearchedPlace[]): FoundFile[] {
  const order = new Map(places.map(({ id }, at) => [id, at]))
  // The answers come grouped by thread, not in the order of the places. Sorting them first lets
  // the first place win below: with the places `/one` and `/one/docs`, the file `/one/docs/a.md`
  // stays with `/one`.
  const inOrder = matches.toSorted((a, b) => order.get(a.sourceId)! - order.get(b.sourceId)!)
  const byPath = new Map<string, FoundFile>()
  for (const match of inOrder) byPath.getOrInsert(match.absPath, match)
  // Cut only after the duplicates are gone, so they take no room from other files.
  return [...byPath.values()].sort(compareFound).slice(0, maxFoundFiles)
}

interface FinderThread {
  run<Name extends keyof FileFinder>(name: Name, ...args: Parameters<FileFinder[Name]>): ReturnType<FileFinder[Name]>
  isBusy(): boolean
  stop(reason: Error): void
}

interface Call extends PromiseWithResolvers<unknown> {
  request: FinderRequest
  /** The thread that had it first has died. */
  isSecondTry: boolean
}

function createFinderThread(workerData: { maxPaths: number }): FinderThread {
  const waiting = new Map<number, Call>()
  let running: Worker | undefined
  let lastId = 0

  // Gives back the unanswered calls, which the caller has to settle or send again. `running` is
  // unset at once, so the exit event that follows the termination is not taken for a crash.
  function end(): Call[] {
    void running?.terminate()
    running = undefined
    const calls = [...waiting.values()]
    waiting.clear()
    return calls
  }

  function send(call: Call): void {
    running ??= start()
    waiting.set(call.request.id, call)
    running.postMessage(call.request, [])
  }

  /** Another one knows nothing, and reads what it is asked for. */
  function replace(reason: Error): void {
    for (const call of end()) {
      // A request that has ended two workers is given up, or it could go on ending new ones
      // forever. The copy keeps the resolvers, so the promise handed out by `run` is settled by
      // the second try. The first call sent starts the new worker and the others join it.
      if (call.isSecondTry) call.reject(reason)
      else send({ ...call, isSecondTry: true })
    }
  }

  function start(): Worker {
    const worker = new Worker(entryFile('file-finder'), { workerData })
    worker.on('message', ({ id, result, error }: FinderReply) => {
      const call = waiting.get(id)
      waiting.delete(id)
      if (error) call?.reject(error)
      else call?.resolve(result)
    })
    // A crash raises `error` and then `exit`. The first of them replaces the worker, and the
    // comparison keeps the second from using up the retry of the calls just sent.
    worker.on('error', (err) => running === worker && replace(err as Error))
    worker.on('exit', () => running === worker && replace(new Error('The worker that finds files ended')))
    // A waiting worker must not keep the process alive.
    worker.unref()
    return worker
  }

  return {
    run(name, ...args) {
      // Ids go on counting when the worker is replaced, so no two calls of this thread share one.
      const call = { ...Promise.withResolvers<unknown>(), request: { id: ++lastId, name, args }, isSecondTry: false }
      send(call)
      return call.promise as ReturnType<FileFinder[typeof name]>
    },
    isBusy: () => waiting.size > 0,
    stop: (reason) => end().forEach((call) => call.reject(reason)),
  }
}
