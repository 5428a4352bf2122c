/*
 * Checks the lines that nested scopes write to a recording logger, and how arguments are named and
 * masked.
 */
import { expect, onTestFinished, test } from 'vitest'
import {
  formatLogArguments,
  getLogScope,
  getParameterNames,
  installScopeLogger,
  startLogScope,
  withLogScope,
} from './log-scope.ts'
import { createRecordingLogger } from './testing/recording-logger.ts'

test('scopes nest across waits, and each writes one closing line', async () => {
  expect(startLogScope('unheard')).toBeUndefined()
  const { logger, lines } = createRecordingLogger()
  // The installed logger is state of the whole module, so it has to go when the test ends.
  onTestFinished(installScopeLogger(logger, 'debug'))
  const inner = () => withLogScope('inner', () => Promise.reject(new Error('down')), { onlyExit: true })
  await withLogScope(
    'outer',
    async () => {
      await inner().catch(() => {})
      getLogScope()?.addExitInfo('2 items', 'cached')
    },
    { message: 'starting' },
  )
  expect(getLogScope()).toBeUndefined()
  // Scope ids count up across the module, so the first is read from the log and the inner one is
  // the next.
  const outer = Number(/\d+/.exec(lines[0]!.message)?.[0])
  expect(lines.map(({ level, message }) => `${level} ${message.replace(/\d+ms/, 'Nms')}`)).toEqual([
    `debug [${outer}] outer starting`,
    `error [${outer}→${outer + 1}] inner failed: down [Nms]`,
    `debug [${outer}] outer completed • 2 items, cached [Nms]`,
  ])
})

test('arguments are logged by their names, without secrets', () => {
  // The comma inside the default `'a, b'` must not count as a parameter break, nor the braces of
  // the destructured one.
  const operation = (owner: string, token = 'a, b', { page } = { page: 1 }) => [owner, token, page]
  const names = getParameterNames(operation)
  expect(names).toEqual(['owner', 'token', ''])
  expect(formatLogArguments(true, ['ada', 'hunter2', { page: 2 }], names)).toBe(
    'owner=ada, token=[redacted], {"page":2}',
  )
})
