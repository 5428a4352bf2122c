/*
 * Follows changes from the shared state file to the listeners of another instance, and tests the
 * set of folder watches by itself. The first two tests use real folders: there two instances on
 * one data folder stand for two processes, and polling waits for the file events. The last one
 * replaces timers and watches with maps, so that it can fire events by hand and needs no waiting.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ProfilesSnapshot } from '#contract/desktop-channels/profiles.ts'
import { claimInstance } from '#platform/single-instance.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createProfiles } from '../profiles.ts'
import { testProfile } from '../testing/test-profiles.ts'
import { listProfilesForTray, writeWindowList } from '../window-list.ts'
import { createDirWatchSet } from './tracker.ts'

const work = testProfile('workworkwo', 'Work')

test('an instance hears of changes by others once, and of profiles that start', async () => {
  using folder = temporaryFolder()
  const logger = { warn() {} } as never
  const ours = createProfiles({ dataDir: folder.path, logger })
  const seen: ProfilesSnapshot[] = []
  ours.onChanged((snapshot) => seen.push(snapshot))
  expect(ours.snapshot()).toMatchObject({ current: null, entries: [] })

  const other = createProfiles({ dataDir: folder.path, logger })
  await other.update((state) => ({ ...state, profiles: [work] }))
  // The root was not there to be watched.
  ours.refresh()
  // This replaces the file with the same content. The tracker rebuilds its snapshot, finds it
  // equal to the last one and calls no listener, so `seen` stays at one entry.
  await other.update((state) => ({ ...state }))
  await expect.poll(() => seen.map(({ entries }) => entries)).toEqual([[work]])

  const dataFolder = join(ours.root, work.id)
  mkdirSync(join(dataFolder, 'shown'), { recursive: true })
  await other.update((state) => ({ ...state, profiles: [{ ...work, tint: true }] }))
  await expect.poll(() => seen.length).toBe(2)
  // From here on the state file is left alone: the next snapshot differs only in `running`, once
  // the data folder has an instance.
  expect(await claimInstance(dataFolder, { argv: [], cwd: '/' }, () => {})).toEqual({ is: 'ours' })
  writeWindowList(dataFolder, { windows: [{ id: 3, label: 'Tests' }], lastFocused: 3, focusedAt: 9 })
  await expect.poll(() => seen.at(-1)?.running).toEqual([work.id])
  // An instance started on a profile's own data folder finds the id of that profile as `current`,
  // where the one above has null.
  expect(createProfiles({ dataDir: dataFolder, logger })).toMatchObject({ current: work.id, coordinator: null })

  const focused: unknown[] = []
  const tray = listProfilesForTray({
    state: ours.snapshot(),
    running: new Set([work.id]),
    root: ours.root,
    lastFocusedProfile: work.id,
    focusWindow: (...window) => focused.push(window),
    defaultName: () => 'Default',
  })
  // The default profile comes first and counts as running, though the set passed in names only
  // `work.id`. Window 3 is focused: it is `lastFocused` in the list written above, and its profile
  // is `lastFocusedProfile`.
  expect(tray).toMatchObject([
    { id: null, name: 'Default', running: true },
    { id: work.id, name: 'Work', running: true, windows: [{ id: 3, label: 'Tests', focused: true }] },
  ])
  tray[1]!.windows![0]!.focus()
  expect(focused).toEqual([[work.id, 3]])
  ours.dispose()
  other.dispose()
})

test.each([
  ['broken', '{ "profiles": [', true],
  ['whole', JSON.stringify({ profiles: [work] }), false],
])('of a file that is %s, the log tells only if profiles are missing', (_name, content, isTold) => {
  using folder = temporaryFolder({ 'profiles/profiles.json': content })
  const warnings: string[] = []
  const profiles = createProfiles({
    dataDir: folder.path,
    logger: { warn: (text: string) => warnings.push(text) } as never,
  })
  // Content that can't be read counts as empty instead of failing, so the warning is the only sign
  // that profiles are missing.
  expect(profiles.snapshot().entries).toHaveLength(isTold ? 0 : 1)
  profiles.dispose()
  expect(warnings).toEqual(isTold ? ['some profiles of this computer cannot be read'] : [])
})

test('watches follow the folders that are named, and many events are one change', () => {
  let dirs = ['a', 'gone', 'b']
  const watched = new Map<string, { event: () => void; end: () => void }>()
  const timers = new Map<object, () => void>()
  let changes = 0
  // The set syncs while it is created, so `a` and `b` are watched at once. The error for `gone` is
  // swallowed and must not keep `b`, which comes after it, from being opened.
  const set = createDirWatchSet({
    dirs: () => dirs,
    onChange: () => changes++,
    setTimer(run) {
      const timer = {}
      timers.set(timer, run)
      return timer
    },
    clearTimer: (timer) => void timers.delete(timer as object),
    watch(dir, event, end) {
      if (dir === 'gone') throw new Error('missing')
      watched.set(dir, { event, end })
      return () => void watched.delete(dir)
    },
  })
  watched.get('a')!.event()
  watched.get('b')!.event()
  // The second event cleared the timer of the first, so one callback is left to run and `changes`
  // becomes 1.
  for (const run of timers.values()) run()
  expect([changes, [...watched.keys()]]).toEqual([1, ['a', 'b']])

  const before = watched.get('b')
  // Ending makes the set forget `b`, while the entry in `watched` stays until a new watch replaces
  // it. The sync below then stops `a`, opens `c`, and opens `b` again although it was wanted all
  // along.
  before!.end()
  dirs = ['b', 'c']
  set.sync()
  expect([...watched.keys()].toSorted()).toEqual(['b', 'c'])
  // The names alone would look the same if the ended watch had been kept; only a different object
  // proves that `b` was opened anew.
  expect(watched.get('b')).not.toBe(before)
  set.dispose()
  expect(watched.size).toBe(0)
})
