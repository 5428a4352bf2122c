/*
 * Sends file texts to one worker thread and matches its replies to the callers by number. The
 * first request starts the worker and later ones share it. An error, an unexpected exit, an idle
 * minute or disposal goes through `stop`, which rejects whatever still waits, and the next request
 * starts a new worker.
 */
import { Worker } from 'node:worker_threads'
import { CancellationError, rejectOnAbort, throwIfCancelled } from '#common/async/cancellation.ts'
import { entryFile } from '#backend/foundation/entries.ts'
import type { AnalyzedFiles, SourceParser } from './source-analysis.ts'
import type { SourceJob, SourceReply } from './source-messages.ts'

const workerIdleMs = 60_000

/** Parses in a worker, which is started when needed and ends when nobody asks for long. */
export function createSourceParser(): SourceParser & Disposable {
  const waiting = new Map<number, PromiseWithResolvers<AnalyzedFiles>>()
  let running: { worker: Worker; idle: NodeJS.Timeout } | undefined
  let lastId = 0

  function stop(reason: Error): void {
    clearTimeout(running?.idle)
    void running?.worker.terminate()
    running = undefined
    for (const { reject } of waiting.values()) reject(reason)
    waiting.clear()
  }

  function start() {
    const worker = new Worker(entryFile('source-parser'))
    worker.on('message', (reply: SourceReply) => {
      const answer = waiting.get(reply.id)
      waiting.delete(reply.id)
      if ('files' in reply) answer?.resolve(reply.files)
      else answer?.reject(new Error(reply.error))
    })
    // A worker that `stop` terminated still emits `exit`. Without the comparison, that late event
    // would end the worker started since and reject its requests.
    worker.on('error', (err: Error) => running?.worker === worker && stop(err))
    worker.on('exit', () => running?.worker === worker && stop(new Error('The source parser ended')))
    worker.unref()
    const idle = setTimeout(() => {
      // A request restarts the timer only when it is sent, so a parse that takes over a minute
      // must extend it here, or it would be cut off.
      if (waiting.size > 0) idle.refresh()
      else stop(new CancellationError())
    }, workerIdleMs).unref()
    return { worker, idle }
  }

  return {
    async analyze(files, signal) {
      throwIfCancelled(signal)
      running ??= start()
      running.idle.refresh()
      const answer = Promise.withResolvers<AnalyzedFiles>()
      const id = ++lastId
      waiting.set(id, answer)
      running.worker.postMessage({ id, files } satisfies SourceJob, [])
      return rejectOnAbort(answer.promise, signal)
    },
    [Symbol.dispose]: () => stop(new CancellationError()),
  }
}
