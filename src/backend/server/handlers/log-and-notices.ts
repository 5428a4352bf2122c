import { invalidRequest } from '#common/server/coded-error.ts'
import type { BackendServices } from '../services.ts'
import type { HandlerSet } from './handler-sets.ts'

const maxNoticeIdLength = 1024

/** The back end's log, and notices that go in every window once they are closed in one. */
export const createLogAndNoticeHandlers = ({ logger, events }: Pick<BackendServices, 'logger' | 'events'>) =>
  ({
    getLogPath: () => logger.getLogPath(),
    clearLog: () => logger.clear(),
    dismissNotice(noticeId) {
      const isId = typeof noticeId === 'string' && noticeId !== '' && noticeId.length <= maxNoticeIdLength
      if (!isId) throw invalidRequest('dismissNotice requires a non-empty notice id')
      events.emit('notice-dismissed', { noticeId })
    },
  }) satisfies HandlerSet<'app'>
