import { Worker } from 'node:worker_threads'
import { setTimeout as sleep } from 'node:timers/promises'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import {
  parseSearchWorkerMessage,
  type RequestAnswer,
  type RequestFields,
  type SearchQueries,
  type SearchRequestKind,
  type SearchWorkerData,
  type SearchWorkerRequest,
  type SearchWrites,
} from './protocol.ts'

/** The back end's side of the search worker. A request that fails in the worker fails with the worker's message. */
export interface SearchWorker {
  /** Starts the worker. Fails with the reason when the index cannot be opened. */
  open(): Promise<void>
  /** Sends a write. Writes are carried out in the order in which they were sent. */
  run<Kind extends keyof SearchWrites>(kind: Kind, fields: RequestFields<Kind>): Promise<RequestAnswer<Kind>>
  /** Sends a question. A long read is stopped when `isWanted` answers false. */
  query<Kind extends keyof SearchQueries>(
    kind: Kind,
    fields: RequestFields<Kind>,
    isWanted?: () => boolean,
  ): Promise<RequestAnswer<Kind>>
  /** Resolves once all writes sent before are committed, so that other connections see them. */
  settled(): Promise<void>
  close(): Promise<void>
}

interface PendingRequest {
  resolve(value: unknown): void
  reject(err: Error): void
  isWanted: (() => boolean) | undefined
  /** Sends the request to a new worker. Absent for a request that may have ended the old one. */
  repeat: (() => void) | undefined
}

interface RunningWorker {
  thread: Worker
  opened: Promise<void>
  pending: Map<number, PendingRequest>
}

const closeWaitMs = 1000

/**
 * Requests that only look into the index. They are repeated when the worker ended meanwhile, since they can't have been
 * the reason.
 */
const questions: ReadonlySet<SearchRequestKind> = new Set<SearchRequestKind>([
  'session-matches',
  'session-hits',
  'anchors',
  'log-candidates',
  'upkeep-due',
])

export function createSearchWorker({
  file,
  data,
  logger,
}: {
  file: string
  data: SearchWorkerData
  logger: ScopedLogger
}): SearchWorker {
  let running: RunningWorker | null = null
  let closed = false
  let lastId = 0
  let lastWrite: Promise<unknown> = Promise.resolve()

  function start(): RunningWorker {
    const thread = new Worker(file, { workerData: data })
    const pending: RunningWorker['pending'] = new Map()
    const { promise: opened, resolve, reject } = Promise.withResolvers<void>()
    // Whoever sends a request without having waited hears of the failure through that request.
    opened.catch(() => {})
    const worker = { thread, opened, pending }

    const settle = (id: number) => {
      const request = pending.get(id)
      pending.delete(id)
      return request
    }
    const end = (err: Error, mayRepeat = !closed) => {
      if (running === worker) running = null
      reject(err)
      for (const id of pending.keys()) {
        const request = settle(id)
        if (mayRepeat && request?.repeat) request.repeat()
        else request?.reject(err)
      }
    }
    thread.on('message', (value) => {
      const message = parseSearchWorkerMessage(value)
      switch (message?.type) {
        case 'ready':
          return resolve()
        case 'open-failed':
          return end(new Error(message.message), false)
        case 'log':
          return logger[message.level](message.message, message.data)
        case 'read-progress':
          if (pending.get(message.id)?.isWanted?.() === false) void send('stop', { readId: message.id })
          return
        case 'reply':
          if (message.ok) settle(message.id)?.resolve(message.value)
          else settle(message.id)?.reject(new Error(message.message))
      }
    })
    thread.on('error', (err) => end(err as Error))
    thread.on('exit', () => end(new Error('the transcript search worker ended')))
    return worker
  }

  /**
   * Sends a request. When the worker has died, this starts a new one, because the index is consistent at every moment.
   */
  function send<Kind extends SearchRequestKind>(
    kind: Kind,
    fields: RequestFields<Kind>,
    isWanted?: () => boolean,
    isRepeatable = questions.has(kind),
  ): Promise<RequestAnswer<Kind>> {
    if (closed) return Promise.reject(new Error('the transcript search is closed'))
    running ??= start()
    const { thread, pending } = running
    const { promise, resolve, reject } = Promise.withResolvers<RequestAnswer<Kind>>()
    const id = (lastId += 1)
    const repeat = isRepeatable ? () => void send(kind, fields, isWanted, false).then(resolve, reject) : undefined
    pending.set(id, { resolve: resolve as PendingRequest['resolve'], reject, isWanted, repeat })
    const ports = 'reader' in fields ? [fields.reader] : []
    thread.postMessage({ id, kind, fields } satisfies SearchWorkerRequest, ports)
    return promise
  }

  return {
    open: () => (running ??= start()).opened,
    run(kind, fields) {
      const answer = send(kind, fields)
      lastWrite = answer.catch(() => {})
      return answer
    },
    query: (kind, fields, isWanted) => send(kind, fields, isWanted),
    async settled() {
      await lastWrite
    },
    async close() {
      if (closed) return
      const worker = running
      const answered = worker && send('close', {}).catch(() => {})
      closed = true
      if (!worker) return
      await Promise.race([answered, sleep(closeWaitMs)])
      await worker.thread.terminate()
    },
  }
}
