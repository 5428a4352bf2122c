import { afterEach, expect, test, vi } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createAttendanceGate } from './attendance.ts'
import { scopesChangedBetween } from './checkout-state.ts'
import { checkoutKey, createLingeringHolds } from './lingering-holds.ts'

afterEach(() => void vi.useRealTimers())

test('a released hold lingers, unless too many do or it is held again', () => {
  vi.useFakeTimers()
  const holds = createLingeringHolds({ maxLingering: 2, onChange() {} })
  for (const path of ['/a', '/b', '/c']) holds.hold(path)()
  expect(holds.isHot(checkoutKey('/a'))).toBe(false)
  holds.hold('/b')
  vi.advanceTimersByTime(120_000)
  expect(holds.hot().map(({ paths }) => paths)).toEqual([['/b']])
})

test('attendance begins at once, survives a short absence, and ends when a page stops reporting', () => {
  vi.useFakeTimers()
  const { logger } = createRecordingLogger()
  const gate = createAttendanceGate({ hasLiveSessions: () => false, lastProviderServedAt: () => undefined, logger })
  const told: boolean[] = []
  gate.onAttendanceChange((attended) => told.push(attended))
  for (const attended of [true, false, true]) {
    gate.report({ callerId: 'page', isDesktop: true }, attended)
    vi.advanceTimersByTime(45_000)
  }
  expect([told, gate.isDesktopAttended()]).toEqual([[true], true])
  vi.advanceTimersByTime(5 * 60_000)
  expect([told, gate.isDesktopAttended()]).toEqual([[true, false], false])
})

test.each([
  ['nothing', []],
  ['refs/heads/topic', ['all']],
  ['refs/heads/main', ['refs']],
  ['refs/heads/other', ['shared-refs']],
])('after %s moved unwatched', (moved, scopes) => {
  const state = (changed?: string) => ({
    headFile: 'ref: refs/heads/topic\n',
    branch: 'topic',
    refTips: new Map(
      ['topic', 'main', 'other'].map((name) => [`refs/heads/${name}`, String(`refs/heads/${name}` === changed)]),
    ),
  })
  expect(scopesChangedBetween(state(), state(moved), ['refs/heads/topic', 'refs/heads/main'])).toEqual(scopes)
})
