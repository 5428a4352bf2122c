/*
 * Checks which item a tap on a drawer segment selects, by passing rail sections through segmentOf
 * into segmentTapAction. The order expected is waiting items, then failed ones, then the last one
 * shown.
 */
import { expect, test } from 'vitest'
import { segmentTapAction } from '#ui/session/workspace/switcher/task-switcher.ts'
import type { RailItem, RailSection } from '../rail/rail-sections.ts'
import { segmentOf } from './drawer-segments.ts'

/**
 * The casts let these items carry just a few fields.
 */
const session = (id: string, state: string, lastStateChangeAt: number) =>
  ({ selection: { kind: 'session', id }, session: { id, state, lastStateChangeAt } }) as RailItem
const terminal = (id: string, state: string) =>
  ({ selection: { kind: 'terminal', id }, terminal: { id, programStatus: { headline: { state } } } }) as RailItem
const sectionOf = (id: RailSection['id'], items: readonly RailItem[]) =>
  ({ id, rows: items.map((item) => ({ item })) }) as RailSection

// In the first case the failed session has the earliest time, 1, yet 'early' wins with 2: time
// decides only among those that wait for an answer.
test.each([
  [
    'the session that has waited longest for an answer',
    'chat',
    [session('failed', 'errored', 1), session('late', 'waiting', 3), session('early', 'waiting', 2)],
    'early',
  ],
  [
    'a session that failed, before the last one shown',
    'chat',
    [session('shown', 'idle', 1), session('failed', 'errored', 2)],
    'failed',
  ],
  ['a terminal whose program waits', 'terminal', [terminal('busy', 'working'), terminal('asks', 'blocked')], 'asks'],
] as const)('a tap leads to %s', (_what, id, items, itemId) => {
  expect(segmentTapAction(segmentOf(sectionOf(id, items)), false, 'shown')).toMatchObject({ kind: 'select', itemId })
})
