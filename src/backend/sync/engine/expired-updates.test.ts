/*
 * Checks how long the traces of updates and compositions stay in a repository, and that they go
 * with their branch. Time is passed to the cleanup as an argument, so the tests shift `now`
 * instead of waiting or changing file times. Each test writes refs and state as the engine would,
 * runs the cleanup or reads a status, and then lists the refs that are left. The counts are
 * numbers of refs, not of updates.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createSyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { removeExpiredUpdates } from './expired-updates.ts'
import { updateRefGuarded } from './git-port.ts'
import { scratchRootIn } from './scratch-worktree.ts'
import { locateBranch, type BranchSyncParts } from './sync-parts.ts'
import { readSyncStatus } from './sync-status.ts'
import { backupRefOf, readSyncState, reviewRefOf, writeSyncState } from './sync-state.ts'
import { keepForcedAway, UndoManifestStore } from './undo-manifests.ts'

const dayMs = 24 * 60 * 60_000

async function openRepository() {
  const kit = createTestLibrary()
  const repository = await createRepository()
  onTestFinished(() => {
    kit[Symbol.dispose]()
    repository[Symbol.dispose]()
  })
  const port = createSyncGitPort(kit.library, repository.path)
  // Splitting empty output gives one empty string, which has to be filtered out for "no refs" to
  // be an empty list.
  const listRefs = async () =>
    (await repository.git('for-each-ref', '--format=%(refname)', 'refs/undo', 'refs/orvane'))
      .split('\n')
      .filter(Boolean)
  return { repository, library: kit.library, port, listRefs, tip: await repository.git('rev-parse', 'HEAD') }
}

test('what can be undone stays for a month, and no longer', async () => {
  const { port, listRefs, tip } = await openRepository()
  const now = Date.now()
  const store = new UndoManifestStore(port)
  // The cleanup reads the manifests in one batch and cuts the output apart by git's header lines.
  // The umlauts and the line break in the description make sure that neither upsets it.
  const save = (id: string, ageDays: number) =>
    store.save({
      version: 1,
      id,
      createdAt: new Date(now - ageDays * dayMs).toISOString(),
      description: 'Fünf Commits\nin einem',
      previousHead: { sha: tip, branch: 'main' },
      workdirClean: true,
      createdRefs: [],
      deletedRefs: [],
      movedRefs: [],
    })
  // One day on either side of the limit of 30 days.
  await save('undo_00000001', 31)
  await save('undo_00000002', 29)
  // A ref without a manifest has no date of its own. Its time starts when a cleanup first sees it,
  // which is the next line.
  await keepForcedAway(port, 'undo_00000003', tip)
  // The two are the refs of the first manifest: one for the manifest and one that holds its
  // commit.
  expect(await removeExpiredUpdates(port, now)).toBe(2)
  expect(await store.list()).toEqual(['undo_00000002'])
  // Git can't tell how long that one has been there.
  expect(await listRefs()).toHaveLength(3)
  // The second manifest is now 60 days old, and the ref without one was noted 31 days ago: two
  // refs and one make three.
  expect(await removeExpiredUpdates(port, now + 31 * dayMs)).toBe(3)
  expect(await listRefs()).toEqual([])
})

test('the update of a branch goes with the branch', async () => {
  const { repository, port, listRefs, tip } = await openRepository()
  const stateFolder = await port.findCommonGitDir()
  for (const branch of ['kept', 'deleted']) {
    await repository.git('branch', branch)
    for (const ref of [reviewRefOf(branch), backupRefOf(branch)]) await updateRefGuarded(port, ref, tip, {})
    const result = {
      branch,
      status: 'synced',
      previousSha: tip,
      newSha: tip,
      publishedTo: reviewRefOf(branch),
    } as const
    // `applied: false` keeps the limit for applied updates out of this test, so that a missing
    // branch is the sole reason to remove one.
    await writeSyncState(stateFolder, branch, { version: 1, applied: false, originalTip: tip, result })
  }
  const left = join(scratchRootIn(stateFolder), 'topic-1')
  await repository.git('worktree', 'add', '--quiet', '--detach', left)
  await repository.git('branch', '-D', 'deleted')
  // Right after the deletion nothing goes: the state is younger than the 7 days granted to a
  // missing branch, and the worktree younger than its one day.
  expect([await removeExpiredUpdates(port, Date.now()), existsSync(left)]).toEqual([0, true])
  // Eight days later both limits have passed. The review and the backup ref of `deleted` are
  // counted; the worktree isn't a ref and isn't.
  expect(await removeExpiredUpdates(port, Date.now() + 8 * dayMs)).toBe(2)
  expect(await repository.git('worktree', 'list')).not.toContain('topic-1')
  expect(await listRefs()).toEqual([backupRefOf('kept'), reviewRefOf('kept')])
  expect(await readSyncState(stateFolder, 'deleted')).toBeUndefined()
})

test('a new branch finds nothing of a deleted one that had its name', async () => {
  const { repository, port, listRefs, tip, library } = await openRepository()
  const stateFolder = await port.findCommonGitDir()
  // Has just the parts that reading a status needs here, hence the cast.
  const parts = {
    lib: library,
    events: new BackendEventEmitter(),
    credentials: { gitCredentialEnvironment: async () => ({}) },
  } as unknown as BranchSyncParts
  const readStatus = async () =>
    (await readSyncStatus(parts, await locateBranch(parts, repository.path, 'topic'))).state
  await repository.git('branch', 'topic')
  await updateRefGuarded(port, backupRefOf('topic'), tip, {})
  const result = { branch: 'topic', status: 'synced', previousSha: tip, newSha: tip } as const
  await writeSyncState(stateFolder, 'topic', {
    version: 1,
    applied: true,
    originalTip: tip,
    result: { ...result, publishedTo: reviewRefOf('topic') },
  })
  const next = await repository.commit({ next: '' })
  // A branch moved by force is still the same branch: its tip differs from the applied `newSha`,
  // so the update is kept and reads as modified.
  await repository.git('branch', '--force', 'topic', next)
  expect(await readStatus()).toBe('modified')
  await repository.git('branch', '-D', 'topic')
  // The new branch has the same name and the same tip as the deleted one, so neither can tell them
  // apart.
  await repository.git('branch', 'topic', next)
  expect(await readStatus()).toBe('idle')
  // No cleanup ran here; reading the status has itself removed the backup ref of the deleted
  // branch.
  expect(await listRefs()).toEqual([])
})
