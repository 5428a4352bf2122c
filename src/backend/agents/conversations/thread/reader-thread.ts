/*
 * Runs the conversation reader inside a worker thread. The parent's port carries two things:
 * message ports come in, each served by the same reader, and log entries go out for the parent to
 * write. `parentPort` is null in a main thread, so `runReaderThread` works only in a worker.
 */
import { parentPort, type MessagePort } from 'node:worker_threads'
import { recordOf } from '#common/json/read.ts'
import { toSafeReportValue } from '#backend/foundation/crash-privacy/safe-value.ts'
import { createScopedLogger } from '#backend/foundation/logging/scoped-logger.ts'
import type { ConversationFormats } from '#backend/agents/adapters/members/conversation-format.ts'
import { createConversationReads } from '../conversation-reads.ts'
import type { ThreadLog } from './protocol.ts'
import { serveReader } from './reader-port.ts'

/** The back end writes the log; what it gets is plain and free of credentials. */
const logger = createScopedLogger({
  write: (level, _scope, message, fields) =>
    parentPort!.postMessage({ level, message, fields: recordOf(toSafeReportValue(fields)) } satisfies ThreadLog),
  // Entries are posted at once and none are held here, so there is nothing to flush.
  flush: async () => {},
  diagnostics: () => ({ writable: true }),
  getLogPath: () => '',
  clear: async () => {},
})

export function runReaderThread(formats: ConversationFormats): void {
  const reader = createConversationReads(formats, logger)
  parentPort!.on('message', (port: MessagePort) => serveReader(reader, port))
}
