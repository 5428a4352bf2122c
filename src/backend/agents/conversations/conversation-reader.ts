import { MessageChannel, Worker, type MessagePort } from 'node:worker_threads'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ThreadLog } from './thread/protocol.ts'
import { createReaderClient, ReaderEndedError } from './thread/reader-port.ts'
import type { ConversationReader } from './told-record.ts'

/**
 * The thread that reads conversations, and the ways to it.
 *
 *   file of lines ─┐                              ┌─► feed of a page, held history, folds (title, spend, cache)
 *   rows of a      ├─► records, in their order ───┼─► search index, in a thread of its own
 *   database       │   (adapters/NAME translates) ├─► insights
 *   document ──────┘                              └─► whoever shows a conversation once
 */
export interface ConversationReading {
  reader: ConversationReader
  /** Opens a port for a follower in another thread, which makes a reader of it with `createReaderClient`. */
  connect(): MessagePort
  close(): Promise<void>
}

/**
 * How long a conversation is left alone that has ended the thread. Whoever follows it would ask again at once, and all
 * others wait for a new thread each time.
 */
const firstPauseMs = 1000
const longestPauseMs = 30 * 60_000
const endsReader = { reason: 'its reader ended', message: 'conversation unreadable' }

/** Starts the thread with the first question, and again after a file has ended it. */
export function startConversationReading({
  file,
  logger,
}: {
  file: string
  logger: ScopedLogger
}): ConversationReading {
  let thread: Worker | undefined
  let own: ReturnType<typeof createReaderClient> | undefined
  let isClosed = false

  function start(): Worker {
    const worker = new Worker(file)
    worker.unref()
    worker.on('message', ({ level, message, fields }: ThreadLog) => logger[level](message, fields))
    worker.on('error', (err) => logger.warn('the reader of conversations failed', { err }))
    worker.on('exit', () => {
      if (thread === worker) thread = own = undefined
    })
    return worker
  }

  function connect(): MessagePort {
    const { port1, port2 } = new MessageChannel()
    if (isClosed) port1.close()
    else (thread ??= start()).postMessage(port1, [port1])
    return port2
  }

  const forgetThread = () => void (thread = own = undefined)
  const client = () => (own ??= createReaderClient(connect(), forgetThread))
  /**
   * Asks again when the thread has ended meanwhile. Not for reads that translate records: one of those may have ended
   * the thread.
   */
  const ask = <Answer>(question: () => Promise<Answer>): Promise<Answer> =>
    question().catch((err: unknown) => {
      if (isClosed || !(err instanceof ReaderEndedError)) throw err
      return question()
    })

  /** Conversations that were being read when the thread ended: one of them would end the next thread, too. */
  const suspects = new Map<string, { pauseMs: number; until: number }>()
  const read: ConversationReader['read'] = async (conversation, request) => {
    const key = JSON.stringify(conversation)
    const suspect = suspects.get(key)
    if (suspect && suspect.until > Date.now()) return { status: 'unreadable', ...endsReader }
    try {
      return await client().read(conversation, request)
    } catch (err) {
      const pauseMs = suspect ? Math.min(longestPauseMs, suspect.pauseMs * 4) : firstPauseMs
      if (err instanceof ReaderEndedError) suspects.set(key, { pauseMs, until: Date.now() + pauseMs })
      throw err
    }
  }
  return {
    reader: {
      read,
      look: (...args) => ask(() => client().look(...args)),
      seal: (...args) => ask(() => client().seal(...args)),
      listChanges: (...args) => ask(() => client().listChanges(...args)),
    },
    connect,
    async close() {
      isClosed = true
      own?.close()
      await thread?.terminate()
    },
  }
}
