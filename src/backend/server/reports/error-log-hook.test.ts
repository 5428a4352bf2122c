/*
 * Feeds log messages straight to `reportLoggedError` and checks what arrives at a fake crash
 * client. Five messages go in and exactly two reports may come out, in order.
 */
import { expect, test, vi } from 'vitest'
import type { LogMessage } from '#backend/foundation/logging/log.ts'
import { initCrashReporter } from '#backend/foundation/crash-privacy/crash-reporter.ts'
import { reportLoggedError } from './error-log-hook.ts'

test('what is logged as an error reaches the crash reporter, unless it is part of normal life', () => {
  const capture = vi.fn<(...args: unknown[]) => void>()
  // Has to come before the first message, so that reports reach the fake client.
  initCrashReporter({
    client: { start() {}, capture },
    build: { dsn: 'https://key@crash.example/1', environment: 'test', version: '1' },
  })
  const log = (data: unknown[], level: LogMessage['level'] = 'error') =>
    reportLoggedError({ level, data, scope: 'git', date: new Date(), variables: { channel: '', version: '' } })
  // The extra member `path` must turn up under `extra.error`, apart from the logged field `repo`.
  const err = Object.assign(new Error('broken'), { path: '/r' })
  log(['fetch failed', { err, repo: 'r1' }])
  log(['no error at hand'])
  log([' '])
  log(['only a warning'], 'warn')
  // A failed name lookup counts as an expected failure, so it is dropped although its level is
  // error.
  log(['offline', { err: Object.assign(new Error(), { code: 'ENOTFOUND' }) }])
  expect(capture.mock.calls).toEqual([
    [
      err,
      {
        tags: { source: 'logger', 'log.scope': 'git' },
        extra: { logMessage: 'fetch failed', repo: 'r1', error: { path: '/r' } },
      },
    ],
    [new Error('no error at hand'), expect.objectContaining({ fingerprint: ['logger', 'git', 'no error at hand'] })],
  ])
})
