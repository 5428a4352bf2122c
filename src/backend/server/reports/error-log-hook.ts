import { isRecord } from '#common/json/read.ts'
import { reportError } from '#backend/foundation/crash-privacy/crash-reporter.ts'
import { isExpectedFailure } from '#backend/foundation/crash-privacy/expected-errors.ts'
import { normalizeErrorMessage } from '#backend/foundation/crash-privacy/fingerprint.ts'
import type { Log, LogMessage } from '#backend/foundation/logging/log.ts'

let isInstalled = false

/** Sends everything that is logged as an error to the crash reporter, too. Further calls do nothing. */
export function installLoggerErrorHook(log: Pick<Log, 'addMessageHook'>): void {
  if (isInstalled) return
  isInstalled = true
  log.addMessageHook(reportLoggedError)
}

export function reportLoggedError({ level, scope, data: [text, given] }: LogMessage): void {
  if (level !== 'error') return
  const { err, ...fields } = isRecord(given) ? given : {}
  if (isExpectedFailure(err)) return
  const isError = err instanceof Error
  if (!isError && typeof text === 'string' && text.trim() === '') return

  const message = typeof text === 'string' ? text : 'logger.error'
  const members = isError ? Object.entries(err).filter(([name]) => !['name', 'message', 'stack'].includes(name)) : []
  const extra = {
    ...(typeof text === 'string' && text !== '' && { logMessage: text }),
    ...fields,
    ...(members.length > 0 && { error: Object.fromEntries(members) }),
  }
  reportError(isError ? err : new Error(message), {
    tags: { source: 'logger', ...(scope && { 'log.scope': scope }) },
    ...(Object.keys(extra).length > 0 && { extra }),
    // An error groups by itself; two lines belong together when they say the same at the same place.
    ...(!isError && { fingerprint: ['logger', scope, normalizeErrorMessage(message)] }),
  })
}
