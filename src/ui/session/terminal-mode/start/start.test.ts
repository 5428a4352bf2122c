/*
 * Checks the store of start phases and the rule that picks the panel over a terminal. The first
 * test counts announcements and moves fake time forward until a resumption expires. The table test
 * lays a few changed facts over a session whose terminal is known, and compares the chosen panel.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { terminalOverlayPhase, type TerminalOverlayPhase, type TerminalStartFacts } from './overlay-phase.ts'
import { readTerminalPhase, resumingLimitMs, setTerminalPhase, subscribeTerminalPhases } from './start-phase.ts'

beforeEach(() => {
  vi.useFakeTimers()
  // Vitest runs the returned function after each test, which brings the real timers back.
  return () => vi.useRealTimers()
})

test('a phase is announced when it changes, and a resumption that nobody ends goes by itself', () => {
  const heard = vi.fn<() => void>()
  const stop = subscribeTerminalPhases(heard)
  const set = (...change: Parameters<typeof setTerminalPhase> extends [string, ...infer Rest] ? Rest : never) => {
    heard.mockClear()
    setTerminalPhase('s', ...change)
    return heard.mock.calls.length
  }
  // Null on an empty store and a repeated token 'a' change nothing, so they count 0. Token 'b'
  // counts 1 although the phase stays 'resuming'.
  expect([set(null), set('resuming', 'a'), set('resuming', 'a'), set('resuming', 'b'), set('restarting')]).toEqual([
    0, 1, 0, 1, 1,
  ])
  set('resuming', 'c')
  vi.advanceTimersByTime(resumingLimitMs / 2)
  // This starts the limit anew, 30 seconds after 'c'. At 60 seconds the timer of 'c' finds a later
  // start time and leaves the phase alone; at 90 seconds the timer of 'd' ends it.
  set('resuming', 'd')
  vi.advanceTimersByTime(resumingLimitMs / 2)
  expect(readTerminalPhase('s')).toBe('resuming')
  vi.advanceTimersByTime(resumingLimitMs / 2)
  expect(readTerminalPhase('s')).toBeNull()
  stop()
})

const there: TerminalStartFacts = {
  restarting: false,
  switchingAccount: false,
  intent: null,
  active: true,
  spawning: false,
  terminalsLoaded: true,
  terminalKnown: true,
  terminalId: 'new',
  resumes: false,
  terminalExited: false,
  drawn: false,
  backstopElapsed: false,
}
/**
 * The facts above name the terminal 'new', so this panel stays until that one draws, exits or runs
 * out of time. When terminalId is 'old' again and nothing is starting, there is no new terminal to
 * wait for and the panel goes.
 */
const replacing: TerminalOverlayPhase = { kind: 'restarting', staleTerminalId: 'old' }

test.each([
  { name: 'nothing covers a terminal that is there', current: null, facts: {}, expected: null },
  {
    name: 'a start covers it',
    current: null,
    facts: { spawning: true, terminalKnown: false },
    expected: { kind: 'starting' },
  },
  {
    name: 'a resumed start says so',
    current: null,
    facts: { terminalKnown: false, resumes: true },
    expected: { kind: 'resuming' },
  },
  {
    name: 'nobody waits in a view that is not active',
    current: null,
    facts: { active: false, spawning: true },
    expected: null,
  },
  {
    name: 'a switch of the account names the old terminal',
    current: null,
    facts: { restarting: true, switchingAccount: true, terminalId: 'old', drawn: true },
    expected: { kind: 'switching', staleTerminalId: 'old' },
  },
  { name: 'a new terminal has to draw first', current: replacing, facts: {}, expected: replacing },
  { name: 'then it shows', current: replacing, facts: { drawn: true }, expected: null },
  { name: 'or when it has ended', current: replacing, facts: { terminalExited: true }, expected: null },
  { name: 'or when it stays silent', current: replacing, facts: { backstopElapsed: true }, expected: null },
  {
    name: 'a restart that failed leaves the old one',
    current: replacing,
    facts: { terminalId: 'old' },
    expected: null,
  },
])('$name', ({ current, facts, expected }) => {
  expect(terminalOverlayPhase(current, { ...there, ...facts })).toEqual(expected)
})
