/*
 * Checks two pure functions with tables of cases: one lists the programs that can be chosen for an
 * agent, the other decides how an account's usage is shown.
 */
import { expect, test } from 'vitest'
import type { UsageSnapshot } from '#common/agents/usage.ts'
import { usageChipState, type EmptyUsageCheck } from './accounts/usage-chip-state.ts'
import { listProgramOptions } from './program-options.ts'

// The automatic choice always comes first. In the second case it still points to `/a`, although
// `/b` is selected. `/b` is not among the candidates, so it is appended and takes the resolved
// version `2`.
test.each([
  {
    name: 'without any, only the automatic one',
    listing: { candidates: [], selectedPath: null, resolvedVersion: null },
    values: [['auto', null, null]],
  },
  {
    name: 'a chosen one that is not found stays, with its version',
    listing: { candidates: [{ path: '/a', version: '1' }], selectedPath: '/b', resolvedVersion: '2' },
    values: [
      ['auto', '/a', '1'],
      ['/a', '/a', '1'],
      ['/b', '/b', '2'],
    ],
  },
])('programs to choose from: $name', ({ listing, values }) => {
  expect(listProgramOptions(listing).map(({ value, path, version }) => [value, path, version])).toEqual(values)
})

/**
 * A reading without windows or credits, which counts as empty.
 */
const snapshot = { adapterId: 'a', fetchedAt: 1, windows: [] } satisfies UsageSnapshot
const ada: EmptyUsageCheck = { login: 'ada', usageOwner: undefined }

// An empty check counts only for the login it was made for, so one for `bob` leaves `ada` at the
// prompt. An owner of `null` matches an undefined one. Credits of 0 still make a reading that
// tells something.
test.each([
  { name: 'nothing was read yet', isRead: true, emptyCheck: null, state: 'prompt' },
  { name: 'a check has found none', isRead: true, emptyCheck: { ...ada, usageOwner: null }, state: 'unavailable' },
  { name: 'somebody else was checked', isRead: true, emptyCheck: { ...ada, login: 'bob' }, state: 'prompt' },
  { name: 'there is a reading', isRead: true, emptyCheck: null, snapshot, state: 'chip' },
  { name: 'it is not read, and an old reading is empty', isRead: false, emptyCheck: null, snapshot, state: 'disabled' },
  {
    name: 'it is not read, and an old reading tells something',
    isRead: false,
    emptyCheck: null,
    snapshot: { ...snapshot, usedCredits: 0 },
    state: 'chip',
  },
])("an account's usage when $name: $state", ({ snapshot: read = null, state, ...given }) => {
  // Cases without a snapshot pass `null`, as for an account that was never read.
  expect(usageChipState({ ...given, account: ada, usage: { snapshot: read, error: null } as never })).toBe(state)
})
