/*
 * Writes a notice's title and message to the page log, errors at their own level; `id` isn't
 * logged.
 */
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'

interface Notice {
  id: string
  title: string
  message?: string
}

/** Until the page has toasts. */
export const notify = {
  error: ({ title, message }: Notice) => pageLog('transcript', title, { message }, 'error'),
  info: ({ title, message }: Notice) => pageLog('transcript', title, { message }),
}
