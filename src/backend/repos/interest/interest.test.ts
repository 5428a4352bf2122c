/*
 * Tests how interest in a checkout begins, lingers and ends, and what a watched checkout
 * announces. The tests of holds and attendance run on fake timers, and the comparison of states on
 * plain objects. The last two use a real repository with a test library, whose collected `changes`
 * are emptied before the step under test, so that what the start of the watch announced is not
 * counted.
 */
import { setImmediate } from 'node:timers/promises'
import { afterEach, expect, test, vi } from 'vitest'
import type { WorktreeSignals } from '#common/git/worktree-summary.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { createTestLibrary } from '../library/testing/test-library.ts'
import { createWorktreeSignalReads } from '../summaries/worktree-signals.ts'
import { createAttendanceGate } from './attendance.ts'
import { scopesChangedBetween } from './checkout-state.ts'
import { checkoutKey, createLingeringHolds } from './lingering-holds.ts'
import { WatchedCheckout } from './watched-checkout.ts'

afterEach(() => void vi.useRealTimers())

test('a released hold lingers, unless too many do or it is held again', () => {
  vi.useFakeTimers()
  const holds = createLingeringHolds({ maxLingering: 2, onChange() {} })
  // With room for two, releasing `/c` makes three linger, so `/a`, which began first, is dropped
  // at once.
  for (const path of ['/a', '/b', '/c']) holds.hold(path)()
  expect(holds.isHot(checkoutKey('/a'))).toBe(false)
  // This hold is not released, so it cancels the timer of `/b`; after 120 seconds `/c` is gone and
  // `/b` stays.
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
  // The page reports at 0, 45 and 90 seconds, and the clock ends at 135; the absence reported at
  // 45 is taken back at 90, before it is told to anyone.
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
  // Each tip is the text `false`, except that of the changed ref, so two states differ in that one
  // ref or in nothing.
  const state = (changed?: string) => ({
    headFile: 'ref: refs/heads/topic\n',
    branch: 'topic',
    refTips: new Map(
      ['topic', 'main', 'other'].map((name) => [`refs/heads/${name}`, String(`refs/heads/${name}` === changed)]),
    ),
  })
  // The checkout is on `topic`, so a move of that branch means `all`; `main` is merely relevant,
  // which gives `refs`, and `other` is neither, which gives `shared-refs`.
  expect(scopesChangedBetween(state(), state(moved), ['refs/heads/topic', 'refs/heads/main'])).toEqual(scopes)
})

test.each(['main', 'linked'])(
  'in a %s worktree a write of ours is announced once, and not what follows it',
  async (kind) => {
    using repository = await createRepository()
    using t = createTestLibrary()
    const { library, events, logger, changes } = t
    const path = kind === 'main' ? repository.path : await repository.addWorktree('topic')
    const readSignals = () => Promise.reject(new Error('Nobody watches the files'))
    const parts = { lib: library, events, logger, readSignals, onModified() {} }
    const checkout = new WatchedCheckout({ paths: [path], workingTree: false }, parts)
    await checkout.attach()
    await vi.waitFor(() => expect(library.watchService.watchedSince(path)).toBeDefined())

    /** What is announced once both have written. */
    async function afterBoth(ours: () => Promise<unknown>, theirs: string[]) {
      changes.length = 0
      // Both writes happen while the watch is suspended, so what is seen after `resume` has to
      // tell ours from theirs.
      library.watchService.suspend()
      await ours()
      await repository.git('-C', path, ...theirs)
      library.watchService.resume()
      // The library announces its own writes too; those have another origin and are left out here.
      const seen = () => changes.filter(({ origin }) => origin === 'watcher').flatMap(({ scopes }) => scopes)
      await vi.waitFor(() => expect(seen()).not.toEqual([]))
      return [...new Set(seen())]
    }
    writeFiles(path, { ours: '', theirs: '' })
    const { staging, operations } = library.forRepo(path)
    // Staging touches the index, yet just the new branch `master` shows up; in the next step the
    // commit moves a branch, yet just the later `add` does.
    expect(await afterBoth(() => staging.stageFiles(['ours']), ['branch', 'master'])).toEqual(['refs'])
    expect(await afterBoth(() => operations.commit('Ours'), ['add', 'theirs'])).toEqual(['worktree-state'])
    checkout.close()
  },
)

test('a new file is counted once, though the summary of its worktree changes with it', async () => {
  using repository = await createRepository()
  using t = createTestLibrary()
  const { library, events, logger, changes } = t
  const { path } = repository
  let signals = await createWorktreeSignalReads({ lib: library }).worktreeSignals(path)
  const readSignals = vi.fn<() => Promise<WorktreeSignals>>(async () => signals)
  const parts = { lib: library, events, logger, readSignals, onModified() {} }
  const checkout = new WatchedCheckout({ paths: [path], workingTree: true }, parts)
  await checkout.attach()
  const summary = library.summaries.subscribe(path)
  // The watcher's start counts as a change.
  await vi.waitFor(() => expect([summary.current?.dirty, changes.length > 0]).toEqual([false, true]))
  await library.summaries.getUnwatchedSnapshot(path, true)

  readSignals.mockClear()
  changes.length = 0
  // One uncommitted file agrees with a dirty summary, so the changed summary gives no reason for a
  // second read.
  signals = { ...signals, uncommittedFiles: 1, untrackedWork: true }
  writeFiles(path, { 'new.txt': '' })
  await vi.waitFor(() => expect([summary.current?.dirty, changes.length > 0]).toEqual([true, true]))
  // Lets promise callbacks that are already queued run, so that a superfluous read would be
  // counted below.
  await setImmediate()
  // A slow watcher may report the file in two steps.
  expect(readSignals.mock.calls.length).toBeLessThanOrEqual(changes.length)
  checkout.close()
})
