/*
 * Checks the pure rules of addresses by tables: which kind of window and which task a hash stands
 * for, what the task page takes from its search, and when going to a place steps back instead of
 * pushing. No router or browser history is involved, as the visits are replayed through
 * `nextPlaceHistory`.
 */
import { expect, test } from 'vitest'
import { readTaskPageSearch } from './page-searches.ts'
import { decidePlaceNavigation, emptyPlaceHistory, nextPlaceHistory, type Place } from './place-history.ts'
import { taskIdOfHash, windowKindOfHash } from './window-kind.ts'

// The leading `#` is optional, and what follows a `?` or a second `#` doesn't count. A name that
// merely begins like a known one, such as `/settingsx`, is of no kind.
test.each([
  ['#/settings?x=1', 'settings'],
  ['/settings/voice#part', 'settings'],
  ['#/settingsx', undefined],
  ['#/agent-graph', 'dashboard'],
  ['#/changes/task?origin=1', 'changes'],
  ['#/changes/', undefined],
  ['#/', undefined],
])('%s is of kind %s', (hash, kind) => {
  expect(windowKindOfHash(hash)).toBe(kind)
})

// The path is matched before the id is decoded, so an encoded slash stays part of the id. An id
// that can't be decoded gives nothing.
test.each([
  ['#/changes/a%2Fb?origin=1', 'a/b'],
  ['/task-detail/a', 'a'],
  ['#/changes/%zz', undefined],
  ['#/settings/a', undefined],
])('%s shows the task %s', (hash, taskId) => {
  expect(taskIdOfHash(hash)).toBe(taskId)
})

test.each([
  [{ request: 'r', approval: 'a', section: 's', note: '', other: 1 }, {}],
  [
    { session: 's', request: 'r', approval: 'a', terminal: 7 },
    { session: 's', request: 'r' },
  ],
  [
    { session: 's', approval: 'a', note: 'n', comment: 'c' },
    { session: 's', approval: 'a', note: 'n', comment: 'c' },
  ],
])('the task page takes of %j only %j', (raw, expected) => {
  expect(readTaskPageSearch(raw)).toEqual(expected)
})

const task = '/task-detail/a'
// Each row has a name, the visits as address and history index, the place to go to, what differs
// from the default target, and the expected mode.
test.each<[string, [string, number][], Place, object, string]>([
  [
    'back to the task',
    [
      [`${task}?session=s`, 0],
      ['/settings', 1],
    ],
    'task',
    {},
    'back',
  ],
  [
    'also after the entry was replaced',
    [
      [task, 0],
      ['/settings', 1],
      ['/settings/voice', 1],
    ],
    'task',
    {},
    'back',
  ],
  [
    'with a state',
    [
      [task, 0],
      ['/settings', 1],
    ],
    'task',
    { hasState: true },
    'push',
  ],
  [
    'to another session',
    [
      [task, 0],
      ['/settings', 1],
    ],
    'task',
    { search: '?session=t' },
    'push',
  ],
  [
    'after a step back',
    [
      ['/dashboard', 0],
      [task, 1],
      ['/dashboard', 0],
    ],
    'task',
    {},
    'push',
  ],
  [
    'from settings to settings',
    [
      ['/settings', 0],
      ['/settings/voice', 1],
    ],
    'settings',
    {},
    'push',
  ],
  [
    'to another view',
    [
      ['/dashboard?tab=a', 0],
      [task, 1],
    ],
    'dashboard',
    { exactSearch: true },
    'push',
  ],
])('%s', (_name, visits, place, target, mode) => {
  // With the replaced entry, index 1 comes twice for the same place, so the task at 0 stays the
  // previous one and 0 + 1 = 1 allows a step back. After a step back, the previous index is 1 and
  // the current one 0, so the task isn't the entry behind.
  const history = visits.reduce((before, [href, index]) => nextPlaceHistory(before, href, index), emptyPlaceHistory)
  expect(
    decidePlaceNavigation(place, { history, path: task, search: '', exactSearch: false, hasState: false, ...target })
      .mode,
  ).toBe(mode)
})
