/*
 * Checks in a real repository with two added worktrees which remote `findPublishTarget` picks, and
 * that the worktrees share one reading of the push settings until git keeps settings for each
 * worktree.
 */
import { expect, test, vi } from 'vitest'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { findPublishTarget } from './push.ts'

test('where a branch is pushed is read once for all worktrees, but for those with settings of their own', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  const paths = [repository.path, await repository.addWorktree('one'), await repository.addWorktree('two')]
  for (const name of ['origin', 'fork', 'own']) await repository.git('remote', 'add', name, `/nowhere/${name}`)
  await repository.git('config', 'remote.pushDefault', 'fork')
  await repository.git('config', 'branch.two.pushRemote', 'own')
  const findRemotes = async () => {
    const targets = paths.map(async (path) => {
      const repo = await kit.library.open(path)
      return (await findPublishTarget(repo, await repo.branches.getBranch()))?.remote
    })
    return Promise.all(targets)
  }
  // On a busy machine, what was read of the configuration may be forgotten again by the second worktree.
  using _clock = { [Symbol.dispose]: vi.useRealTimers }
  // Only `Date` is replaced: timers stay real while git works, and the time stands still between
  // the reads.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 })
  // `branch.two.pushRemote` outranks `remote.pushDefault`, so only the third worktree answers
  // `own`.
  expect(await findRemotes()).toEqual(['fork', 'fork', 'own'])
  expect(kit.commands.filter((command) => command.includes('pushremote'))).toHaveLength(1)

  await repository.git('config', 'extensions.worktreeConfig', 'true')
  // Written for the second worktree alone, this outranks the shared `fork` there, while the first
  // must keep `fork`.
  await repository.git('-C', paths[1]!, 'config', '--worktree', 'remote.pushDefault', 'origin')
  expect(await findRemotes()).toEqual(['fork', 'origin', 'own'])
})
