import { expect, onTestFinished, test } from 'vitest'
import { createSyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { removeExpiredUpdates } from './expired-updates.ts'
import { updateRefGuarded } from './git-port.ts'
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
  const listRefs = async () =>
    (await repository.git('for-each-ref', '--format=%(refname)', 'refs/undo', 'refs/orvane'))
      .split('\n')
      .filter(Boolean)
  return { repository, port, listRefs, tip: await repository.git('rev-parse', 'HEAD') }
}

test('what can be undone stays for a month, and no longer', async () => {
  const { port, listRefs, tip } = await openRepository()
  const now = Date.now()
  const store = new UndoManifestStore(port)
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
  await save('undo_00000001', 31)
  await save('undo_00000002', 29)
  await keepForcedAway(port, 'undo_00000003', tip)
  expect(await removeExpiredUpdates(port, now)).toBe(2)
  expect(await store.list()).toEqual(['undo_00000002'])
  // Git can't tell how long that one has been there.
  expect(await listRefs()).toHaveLength(3)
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
    await writeSyncState(stateFolder, branch, { version: 1, applied: false, originalTip: tip, result })
  }
  await repository.git('branch', '-D', 'deleted')
  expect(await removeExpiredUpdates(port, Date.now())).toBe(0)
  expect(await removeExpiredUpdates(port, Date.now() + 8 * dayMs)).toBe(2)
  expect(await listRefs()).toEqual([backupRefOf('kept'), reviewRefOf('kept')])
  expect(await readSyncState(stateFolder, 'deleted')).toBeUndefined()
})
