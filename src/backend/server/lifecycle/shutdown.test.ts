/*
 * Checks which steps `shutDown` takes, and in what order, using services that only write their
 * names into a shared list. `prepare` builds those services with one optional failing step, and
 * `end` runs the shutdown on them. The tests then compare the list with the expected sequence and
 * look at the recorded log lines.
 */
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { shutDown, type ShutdownOptions } from './shutdown.ts'

function prepare({ survivesBackend = true, isClosed = false, fails = '' } = {}) {
  const calls: string[] = []
  // The name is recorded before the throw, so a failing step still shows up in `calls`.
  const step = (name: string) => async () => {
    calls.push(name)
    if (name === fails) throw new Error(`${name} failed`)
  }
  const note = (name: string) => () => void calls.push(name)
  const { logger, lines } = createRecordingLogger()
  const end = (options?: ShutdownOptions) =>
    shutDown(
      {
        db: { isClosed: () => isClosed },
        logger,
        agent: {
          beginShutdown: note('refuse'),
          endOrbitersForShutdown: step('end agents'),
          detachOrbitersForShutdown: step('detach agents'),
        },
        terminal: { endPersistentForShutdown: step('end shells') },
        orbiterInstallation: { survivalSupport: { survivesBackend }, disposeTerminalPool: step('pool') },
        orbiterRecovery: { stop: note('stop recovery'), settled: step('recovered') },
      },
      {
        cancelStart: note('cancel start'),
        abortBackground: note('abort'),
        endServices: step('end services'),
        sweepChildren: step('sweep'),
        finishGitWrites: step('git'),
        release: step('release'),
      },
      options,
    )
  return { calls, lines, end }
}

const before = ['cancel start', 'refuse', 'stop recovery']
/**
 * Names appear when a step begins, not when it is over: 'end services' comes early although its
 * promise is awaited last. Agents, shells and the pool are started together, but each runs up to
 * its first `await` in turn, which fixes their order.
 */
const whole = (...ends: string[]) => [
  ...before,
  'abort',
  'recovered',
  'end services',
  ...ends,
  'pool',
  'sweep',
  'git',
  'release',
]

test.each([
  { name: 'agents run on by default', expected: whole('detach agents') },
  { name: 'shells end with the agents', options: { endSessions: true }, expected: whole('end agents', 'end shells') },
  { name: 'unless they may stay', options: { endSessions: true, endShells: false }, expected: whole('end agents') },
  {
    name: 'everything ends where nothing survives',
    given: { survivesBackend: false },
    options: { endSessions: false, endShells: false },
    expected: whole('end agents', 'end shells'),
  },
  { name: 'a closed database has nothing to end', given: { isClosed: true }, expected: before },
])('$name', async ({ given, options, expected }) => {
  const { calls, end } = prepare(given)
  await end(options)
  expect(calls).toEqual(expected)
})

test('a failing step is logged by its name and stops none of the others', async () => {
  const { calls, lines, end } = prepare({ fails: 'end agents' })
  await end({ endSessions: true })
  expect(calls).toEqual(whole('end agents', 'end shells'))
  // The arrays must have the same length, so this also proves that no other step logged a warning.
  expect(lines).toMatchObject([
    { level: 'warn', message: 'shutdown step failed; continuing', fields: { step: 'orbiter end (agents)' } },
  ])

  // Unlike the other steps, `endServices` passes its failure on to the caller, but only once
  // `release` has run.
  const services = prepare({ fails: 'end services' })
  await expect(services.end()).rejects.toThrow('end services failed')
  expect(services.calls.at(-1)).toBe('release')
})
