import { Worker } from 'node:worker_threads'
import { entryFile } from '#backend/foundation/entries.ts'
import { swapJobs, type SwapJobs } from './swap-jobs.ts'
import type { SwapReply, SwapRequest } from './swap-worker.ts'

const workerIdleMs = 60_000
/** Fewer files are replaced sooner than a message comes back. */
const filesAtOnce = 100
const indexBytesAtOnce = 1024 * 1024

interface JobSize {
  files: number
  indexBytes: number
}

export interface SwapThread {
  /** Says that such a job will come soon: a thread takes a while to start. */
  expect(size: JobSize): void
  /** Runs a job here when it is small, else in a thread. On Windows, a file that somebody holds open is waited for. */
  run<Name extends keyof SwapJobs>(
    name: Name,
    input: Parameters<SwapJobs[Name]>[0],
    size: JobSize,
  ): Promise<ReturnType<SwapJobs[Name]>>
  dispose(): void
}

export function createSwapThread(): SwapThread {
  let running: { worker: Worker; idle: NodeJS.Timeout } | undefined
  const waiting = new Map<number, PromiseWithResolvers<unknown>>()
  let lastId = 0
  let isDisposed = false

  function stop(reason = new Error('The worker that replaces files ended')): void {
    clearTimeout(running?.idle)
    void running?.worker.terminate()
    running = undefined
    for (const { reject } of waiting.values()) reject(reason)
    waiting.clear()
  }

  function start() {
    const worker = new Worker(entryFile('swap-files'))
    worker.on('message', ({ id, result, error }: SwapReply) => {
      const call = waiting.get(id)
      waiting.delete(id)
      if (error) call?.reject(error)
      else call?.resolve(result)
      if (waiting.size === 0) worker.unref()
      if (isDisposed && waiting.size === 0) stop()
    })
    worker.on('error', (err) => running?.worker === worker && stop(err as Error))
    worker.on('exit', () => running?.worker === worker && stop())
    worker.unref()
    return {
      worker,
      idle: setTimeout(() => (waiting.size > 0 ? running?.idle.refresh() : stop()), workerIdleMs).unref(),
    }
  }

  const isSmall = ({ files, indexBytes }: JobSize) =>
    files <= filesAtOnce && indexBytes <= indexBytesAtOnce && process.platform !== 'win32'
  const open = () => {
    running ??= start()
    running.idle.refresh()
    return running.worker
  }

  return {
    expect(size) {
      if (!isSmall(size)) open()
    },
    async run(name, input, size) {
      type Job = (given: typeof input) => ReturnType<SwapJobs[typeof name]>
      if (isSmall(size)) return (swapJobs[name] as Job)(input)
      const worker = open()
      const id = ++lastId
      const answer = Promise.withResolvers<unknown>()
      waiting.set(id, answer)
      // A program that has nothing else to do must not end in the midst of a change.
      worker.ref()
      worker.postMessage({ id, name, input } satisfies SwapRequest, [])
      return (await answer.promise) as Promise<ReturnType<Job>>
    },
    dispose() {
      isDisposed = true
      // Files that are being replaced would stay half replaced.
      if (waiting.size === 0) stop()
    },
  }
}
