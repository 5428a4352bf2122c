/*
 * Answers requests to find, clear and package the log, and passes a closed notice on as an event
 * that carries its id. Nothing about the notice is kept here.
 */
import { invalidRequest } from '#common/server/coded-error.ts'
import { buildLogBundle, formatDiagnosticsHeader } from '../host/log-bundle.ts'
import type { BackendServices } from '../services.ts'
import type { HandlerSet } from './handler-sets.ts'

const maxNoticeIdLength = 1024

/** Requests about the back end's log, and about notices that disappear in every window once they are closed in one. */
export const createLogAndNoticeHandlers = ({
  logger,
  events,
  logPackageHost,
}: Pick<BackendServices, 'logger' | 'events' | 'logPackageHost'>) =>
  ({
    getLogPath: () => logger.getLogPath(),
    clearLog: () => logger.clear(),
    async packageLogs() {
      // Flushed first, so that lines still waiting to be written are in the file when the bundle
      // is built from it.
      await logger.flush()
      const about = formatDiagnosticsHeader(logPackageHost)
      const { serverLogPath } = logPackageHost
      const bundle = await buildLogBundle(about, { logPath: logger.getLogPath(), serverLogPath })
      return { base64: bundle.toString('base64') }
    },
    dismissNotice(noticeId) {
      // An id of 1024 characters passes; one of 1025 is refused with the same message as an empty
      // one.
      const isId = typeof noticeId === 'string' && noticeId !== '' && noticeId.length <= maxNoticeIdLength
      if (!isId) throw invalidRequest('dismissNotice requires a non-empty notice id')
      events.emit('notice-dismissed', { noticeId })
    },
  }) satisfies HandlerSet<'app'>
