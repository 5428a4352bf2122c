/*
 * Tests how an agent's words become a wake condition, with links stored in a test database, and
 * how they pick the watch to stop, with a hand-made port. Both go through the same matching of
 * pull requests.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { parseWakeCondition, type WakeUntil } from './parse-wake-condition.ts'
import { stopWatch } from './stop-watch.ts'

/**
 * Both have number 1, so `#1` fits two pull requests and is refused, while `lib#1` fits one.
 */
const [app, lib] = ['https://github.com/acme/app/pull/1', 'https://github.com/acme/lib/pull/1']

test('an agent names what it waits for in its own words', () => {
  // `using` disposes of the database when the test ends, even if an expectation fails.
  using stored = openTestDatabase()
  stored.addTasks('t')
  for (const url of [app, lib]) stored.database.attachTaskLink('t', { url, kind: 'pr', identifier: '1' })
  const parse = (until: WakeUntil) => parseWakeCondition(stored.database, 't', until)

  expect(parse({ on: 'ci', pr: ' ANY ' })).toEqual({ on: 'ci', anyPr: true })
  expect(parse({ on: 'ci', pr: 'lib#1' })).toEqual({ on: 'ci', prUrl: lib })
  expect(parse({ on: 'review', pr: `${app}/files` })).toEqual({ on: 'review', prUrl: app })
  expect(parse({ on: 'time', at: '2030-01-01T02:00+02:00' })).toEqual({ on: 'time', at: '2030-01-01T00:00:00.000Z' })
  expect(parse({ on: 'task-done', task: 'task:other' })).toEqual({ on: 'task-done', taskId: 'other' })
  // The refusal has to list the candidates, so their address is looked for in its message.
  expect(() => parse({ on: 'ci', pr: '#1' })).toThrow(lib)
  expect(() => parse({ on: 'ci', pr: '2' })).toThrow('not linked to this task')
})

test('a day without a time begins where the person is', () => {
  using stored = openTestDatabase()
  // New York is five hours behind UTC in January, so local midnight is 05:00 UTC.
  vi.stubEnv('TZ', 'America/New_York')
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(parseWakeCondition(stored.database, 't', { on: 'time', at: '2030-01-02' })).toEqual({
    on: 'time',
    at: '2030-01-02T05:00:00.000Z',
  })
})

test('a watch is stopped by its number, and another number lists the watches', () => {
  const port = {
    watching: () => [{ bindingId: 'b', url: app, identifier: '1', events: [] }],
    stop: vi.fn<() => void>(),
  }
  expect(() => stopWatch(port, 's', '2')).toThrow('You are not watching that pull request. You watch: PR #1')
  // The count comes from the list read before the stop, 1 - 1 = 0, although this port keeps
  // returning its watch.
  expect(stopWatch(port, 's', '#1')).toEqual({ stopped: app, watching: 0 })
  expect(port.stop.mock.calls).toEqual([['s', 'b']])
})
