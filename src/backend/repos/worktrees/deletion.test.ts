import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { agreementTo } from '#common/git/agreed-loss.ts'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { inspectDeletions } from './deletion-guard.ts'
import { createWorktreeCreation } from './creation.ts'
import { createWorktreeDeletion } from './deletion.ts'
import { createWorktreeListing } from './listing.ts'
import { createPathTurns, type PathTurns } from './path-turns.ts'
import { createWorktreeRecreation } from './recreation.ts'
import { createRemovedWorktrees } from './removed/removed-worktrees.ts'
import { worktreeIdOf } from './worktree-entry.ts'

/** A worktree `topic` in which an agent is at work, with what deletes it. `lastWord` is what the agent does when it is stopped. */
async function openWorktree(lastWord?: (git: (...args: string[]) => Promise<string>, path: string) => unknown) {
  const kit = createTestLibrary()
  const folder = temporaryFolder()
  const repository = await createRepository()
  const db = openAppDatabase(join(folder.path, 'app.db'), { warn() {} })
  const releases: (() => unknown)[] = []
  onTestFinished(() => {
    // The releases run while the database is still open, and the folder that holds its file goes
    // last.
    for (const release of releases) release()
    db.close()
    for (const each of [kit, folder, repository]) each[Symbol.dispose]()
  })
  const { id } = db.addRepo({ path: repository.path, name: 'repository' })
  const worktree = await repository.addWorktree('topic')
  const git = (...args: string[]) => repository.git('-C', worktree, ...args)
  const { library: lib, events, logger } = kit
  // Without a `lastWord` no agent counts as running, so stopping answers false from the start.
  let isAtWork = lastWord !== undefined
  // The last word is spoken once: the first stop runs it and answers true, a later one does
  // nothing and answers false. That lets a test repeat a refused removal without new work turning
  // up.
  const stopWhatRunsIn = async () => {
    const wasAtWork = isAtWork
    if (isAtWork) await lastWord?.(git, worktree)
    isAtWork = false
    return wasAtWork
  }
  const listing = createWorktreeListing({ lib, events })
  const onRelease = (release: () => unknown) => void releases.push(release)
  const removed = createRemovedWorktrees({ lib, db, dataDir: folder.path, logger, onRelease })
  const turns = createPathTurns()
  const credentials = { gitCredentialEnvironment: async () => ({}), credentialsFor: () => Promise.reject(new Error()) }
  const parts = { lib, db, events, logger, stopWhatRunsIn, credentials }
  const deleteWorktree = createWorktreeDeletion({ ...parts, removed }, listing, turns)
  const repo = lib.forRepo(repository.path)
  return {
    repo,
    repoId: id,
    db,
    parts,
    removed,
    listing,
    turns,
    worktree,
    git,
    inspect: async () => {
      const [found] = await inspectDeletions({ lib, db, removed }, repo, id, [{ path: worktree }])
      // A failed inspection comes back as a settled result, so it is thrown again here to fail the
      // test with its own reason.
      if (found!.status === 'rejected') throw found!.reason
      return found!.value
    },
    remove: (options: Parameters<typeof deleteWorktree>[3]) => deleteWorktree(repo, id, worktree, options),
  }
}

test.each([false, true])(
  'what an agent commits on no branch while it is being stopped is kept (confirmed: %s)',
  async (force) => {
    const { worktree, git, remove } = await openWorktree((run) =>
      run('commit', '--quiet', '--allow-empty', '-m', 'The last word'),
    )
    // Detached first, so that the agent's commit lands on no branch.
    await git('switch', '--quiet', '--detach')
    await expect(remove({ force })).rejects.toThrow('commits that are on no branch')
    expect(await git('log', '-1', '--format=%s')).toBe('The last word')
    // Unforced, the commit needs a branch that holds it before the second removal goes through.
    // Forced, repeating the request is enough, as the commit is there before the agent is stopped
    // again.
    if (!force) await git('branch', 'kept')
    await remove({ force })
    expect(existsSync(worktree)).toBe(false)
  },
)

test('what an agent writes while it is being stopped is kept and named, whatever else may go', async () => {
  const { worktree, inspect, remove } = await openWorktree((_git, path) => writeFiles(path, { 'late.txt': 'late' }))
  writeFiles(worktree, { 'shown.txt': 'shown' })
  // Inspects anew on every call. The first agreement covers `shown.txt` alone, since `late.txt` is
  // written after it; the second covers both.
  const removeAsShown = async () =>
    remove({ force: true, agreed: agreementTo(await inspect(), { deleteBranch: false }) })
  await expect(removeAsShown()).rejects.toThrow('nobody has agreed to lose: late.txt')
  expect(existsSync(join(worktree, 'shown.txt'))).toBe(true)
  await removeAsShown()
  expect(existsSync(worktree)).toBe(false)
})

test('a worktree stays when an agent makes another one in it while it is being stopped', async () => {
  const { worktree, remove } = await openWorktree((run, path) => run('worktree', 'add', '--quiet', join(path, 'inner')))
  await expect(remove({ force: true })).rejects.toThrow('holds another worktree')
  expect(existsSync(join(worktree, 'inner/README.md'))).toBe(true)
})

test('what was found safe a while ago is looked at again', async () => {
  const { worktree, remove } = await openWorktree()
  writeFiles(worktree, { 'new.txt': 'new' })
  await expect(remove({ inspectedAt: performance.now() - 10_000 })).rejects.toThrow('Uncommitted changes')
  expect(existsSync(join(worktree, 'new.txt'))).toBe(true)
})

test('a worktree that is wanted back while it is being removed comes with what lay only there', async () => {
  const { repo, repoId, db, parts, removed, listing, turns, worktree } = await openWorktree()
  writeFiles(worktree, { 'notes.txt': 'mine' })
  const id = worktreeIdOf(repoId, worktree)
  const origin = { base: null, createdBy: 'user', sessionId: null } as const
  db.upsertWorktree({ id, repoId, path: worktree, branch: 'topic', head: null, isMain: false, ...origin })

  const waits = Promise.withResolvers<void>()
  // Shares its state with `turns`, and also tells when the recreation asks for the path. The
  // deletion below gets the plain `turns`, so its own calls can't resolve `waits`.
  const noted: PathTurns = {
    ...turns,
    untilFree(path) {
      waits.resolve()
      return turns.untilFree(path)
    },
  }
  const creation = createWorktreeCreation({ ...parts, removed }, listing, noted)
  const recreate = createWorktreeRecreation({ ...parts, removed }, listing, creation, noted)
  let isBack: Promise<unknown> | undefined
  const moveAside: typeof removed.moveAside = async (...args) => {
    const kept = await removed.moveAside(...args)
    // Git still has its entry of the worktree.
    isBack = recreate(repo, repoId, id)
    // Waiting for `isBack` alone could hang: the recreation may be waiting for the path while the
    // deletion waits here. It is enough that it has asked for the path or has settled.
    await Promise.race([isBack, waits.promise])
    return kept
  }
  await createWorktreeDeletion({ ...parts, removed: { ...removed, moveAside } }, listing, turns)(
    repo,
    repoId,
    worktree,
    { force: true },
  )
  // Awaited after the deletion has finished, so a failure of the recreation also fails the test.
  await isBack
  expect(readFileSync(join(worktree, 'notes.txt'), 'utf8')).toBe('mine')
  expect(db.getWorktree(id)?.goneAt).toBeNull()
})
