/*
 * Drives the summary service and the read slots with real git commands, which play the part of
 * another shell. Apart from the slot test, each test starts from `open`: a worktree on `topic`, a
 * remote, and a library to ask about them. What a watch publishes arrives some time after the
 * change, so those values are polled with `vi.waitFor`, while snapshots are simply awaited.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { WorktreeSummary } from '#common/git/worktree-summary.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { createTestLibrary } from '../library/testing/test-library.ts'
import { ReadSlots } from './read-slots.ts'

/**
 * Short delays, so that a refresh can land within the time for which `vi.waitFor` keeps polling.
 */
const quickly = { delayMs: 10, workingTreeDelayMs: 10 }

/**
 * The library is disposed before the repository, so that nothing still watches or reads a folder
 * that is being removed.
 */
async function open() {
  const repository = await createRepository()
  const t = createTestLibrary()
  onTestFinished(() => [t, repository].forEach((each) => each[Symbol.dispose]()))
  await repository.addRemote()
  const path = await repository.addWorktree('topic')
  const inWorktree = (...args: string[]) => repository.git('-C', path, ...args)
  return { ...t, repository, path, inWorktree, summaries: t.library.summaries }
}

test('a watched summary follows what another shell does, and the last subscriber ends the watch', async () => {
  const { summaries, library, repository, path, inWorktree } = await open()
  const [subscription, other] = [summaries.subscribe(path, quickly), summaries.subscribe(path)]
  const published: WorktreeSummary[] = []
  subscription.onDidChange((summary) => published.push(summary))
  const becomes = (expected: object) => vi.waitFor(() => expect(subscription.current).toMatchObject(expected))
  expect(await other.getSubscribedSummary()).toMatchObject({
    branch: 'topic',
    dirty: false,
    base: { ref: 'origin/main', ahead: 0 },
  })
  // The first subscription still holds the shared watch, and each step below depends on that.
  other.dispose()

  writeFiles(path, { 'deep/new': '' })
  await becomes({ dirty: true })
  await inWorktree('add', '.')
  await inWorktree('commit', '-qm', 'Mine')
  await becomes({ dirty: false, sha: await inWorktree('rev-parse', 'HEAD'), base: { ahead: 1 } })
  await inWorktree('push', '-qu', 'origin', 'topic')
  await becomes({ ahead: 0, upstream: { remote: 'origin', branch: 'topic', missing: false } })
  // This moves `origin/main` up to the branch's own commit, so the count against the base falls
  // from 1 to 0.
  await repository.git('push', '-q', 'origin', 'topic:main')
  await becomes({ base: { ref: 'origin/main', ahead: 0 } })
  // Local `main` did not move with that push, so measured against it the branch is 1 ahead again.
  await library.forRepo(repository.path).branches.storeUserMergeTargetBranchName('topic', 'main')
  await becomes({ base: { ref: 'main', ahead: 1, tier: 'user' } })
  await inWorktree('switch', '-q', '--detach')
  await becomes({ detached: true, branch: undefined, upstream: undefined })

  subscription.dispose()
  expect([subscription.current, library.watchService.watchedSince(path)]).toEqual([undefined, undefined])
})

test('a refresh that fails keeps the values as stale, and says so once', async () => {
  const { summaries, repository, path, lines } = await open()
  const subscription = summaries.subscribe(path, quickly)
  const first = await subscription.getSubscribedSummary()
  const index = join(repository.path, '.git/worktrees/topic/index')
  const sound = readFileSync(index)
  writeFileSync(index, 'not an index at all, but long enough to be read as one')
  // The watch is still open, so both calls go through its entry and force a status read. Each
  // answers with the first values marked stale, and the two failures together leave one log line.
  for (const _ of [1, 2])
    expect((await summaries.getUnwatchedSnapshot(path, true)).summary).toEqual({ ...first, stale: true })
  expect(lines.filter(({ message }) => message.startsWith('WorktreeSummaryService: refreshing'))).toHaveLength(1)
  writeFileSync(index, sound)
  await vi.waitFor(() => expect(subscription.current).toEqual(first))
})

// `subscribe` itself does not throw here: the failure reaches the subscriber through the promise
// for its first summary.
test('a folder that is no repository fails its subscriber', async () => {
  const { summaries, path } = await open()
  await expect(summaries.subscribe(join(path, '..')).getSubscribedSummary()).rejects.toThrow(/repository/)
})

test('snapshots share one read, stay the same object while nothing changes, and seed a watch', async () => {
  const { summaries, repository, path, inWorktree, commands } = await open()
  const snapshot = async (probeDirty = false) => (await summaries.getUnwatchedSnapshot(path, probeDirty)).summary
  // `splice(0)` empties the log, so each call counts the status runs since the one before.
  const statusRuns = () => commands.splice(0).filter((line) => line.includes('status --porcelain')).length
  const [first, second] = await Promise.all([snapshot(), snapshot()])
  // Neither a branch elsewhere nor an untracked file touches this worktree's index or head. The
  // third snapshot therefore keeps the old dirty flag, and one status run serves all three.
  await repository.git('branch', 'unrelated')
  writeFiles(path, { untracked: '' })
  expect([second === first, (await snapshot()) === first, statusRuns()]).toEqual([true, true, 1])
  expect((await snapshot(true)).dirty).toBe(true)
  await inWorktree('commit', '-qm', 'Empty', '--allow-empty')
  const moved = await snapshot()
  expect(moved.base?.ahead).toBe(1)
  await expect(summaries.getUnwatchedSnapshot(path, true, AbortSignal.abort())).rejects.toThrow('cancelled')
  // The watch takes over the last unwatched read, and an equal summary stays the previous object,
  // hence `toBe`.
  expect(await summaries.subscribe(path).getSubscribedSummary()).toBe(moved)
})

test('a busy repository leaves read slots to the others', async () => {
  const slots = new ReadSlots()
  const [started, release, leaving] = [[] as string[], Promise.withResolvers<void>(), new AbortController()]
  // Reads that have started hold their slots until `release` resolves, so the order in `started`
  // shows who was let in.
  const read = (key: string, signal = new AbortController().signal) =>
    slots.run(key, signal, () => (started.push(key), release.promise))
  // Three reads of `a` fill its share. The fourth and fifth wait, and `b` passes them, which gives
  // `aaab`. The fourth then gives up its place, so after the release only the fifth starts:
  // `aaaba`.
  const reads = [read('a'), read('a'), read('a'), read('a', leaving.signal), read('a'), read('b')]
  await vi.waitFor(() => expect(started.join('')).toBe('aaab'))
  leaving.abort()
  release.resolve()
  await Promise.all(reads)
  expect(started.join('')).toBe('aaaba')
})
