import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { createWorktreeDeletion } from './deletion.ts'
import { createWorktreeListing } from './listing.ts'
import { createRemovedWorktrees } from './removed/removed-worktrees.ts'

test.each([false, true])(
  'what an agent commits on no branch while it is being stopped is kept (confirmed: %s)',
  async (force) => {
    using kit = createTestLibrary()
    using folder = temporaryFolder()
    using repository = await createRepository()
    const db = openAppDatabase(join(folder.path, 'app.db'), { warn() {} })
    onTestFinished(() => db.close())
    const { id } = db.addRepo({ path: repository.path, name: 'repository' })
    const worktree = await repository.addWorktree('topic')
    const git = (...args: string[]) => repository.git('-C', worktree, ...args)
    await git('switch', '--quiet', '--detach')
    const { library: lib, events, logger } = kit
    let isAtWork = true
    const stopWhatRunsIn = async () => {
      if (isAtWork) await git('commit', '--quiet', '--allow-empty', '-m', 'The last word')
      isAtWork = false
    }
    const listing = createWorktreeListing({ lib, events })
    const onRelease = (release: () => unknown) => onTestFinished(() => void release())
    const removed = createRemovedWorktrees({ lib, db, dataDir: folder.path, logger, onRelease })
    const deleteWorktree = createWorktreeDeletion({ lib, db, events, logger, removed, stopWhatRunsIn }, listing)
    const remove = () => deleteWorktree(lib.forRepo(repository.path), id, worktree, { force })

    await expect(remove()).rejects.toThrow('commits that are on no branch')
    expect(await git('log', '-1', '--format=%s')).toBe('The last word')
    if (!force) await git('branch', 'kept')
    await remove()
    expect(existsSync(worktree)).toBe(false)
  },
)
