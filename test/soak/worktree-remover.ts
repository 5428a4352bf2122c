/*
 * Takes a worktree away and brings it back, for a caller that imports `openRemover` or as a
 * process of its own. Run directly with a repository and a data folder, it prints `ready` and then
 * alternates `remove` and `makeAgain` until it is ended from outside. Both work on the same path,
 * repository record and database, which stay open until the remover is disposed.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { findRegisteredWorktree } from '#backend/repos/worktrees/listing.ts'
import { removeWorktree } from '#backend/repos/worktrees/removal.ts'
import { createRemovedWorktrees } from '#backend/repos/worktrees/removed/removed-worktrees.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'

/** Removes the worktree `topic` of a repository and makes it again, as often as it is told. */
export async function openRemover(repositoryPath: string, dataDir: string) {
  const kit = createTestLibrary()
  const { library: lib, logger } = kit
  const db = openAppDatabase(join(dataDir, 'app.db'), { warn() {} })
  const [known] = db.getRepos()
  // A data folder that was used before already has its repository record, which is taken again
  // instead of adding a second.
  const { id: repoId } = known ?? db.addRepo({ path: repositoryPath, name: 'repository', trusted: true })
  const releases: (() => unknown)[] = []
  const removed = createRemovedWorktrees({ lib, db, dataDir, logger, onRelease: (end) => void releases.push(end) })
  const repo = lib.forRepo(repositoryPath)
  const path = join(dataDir, 'topic')
  const git = (...args: string[]) => lib.provider.git.run({ cwd: repositoryPath, timeout: 0 }, ...args)
  return {
    path,
    sweep: removed.sweep,
    async remove() {
      const place = { repoId, path, worktree: await findRegisteredWorktree(repo, path) }
      await removeWorktree({ lib, removed }, repo, place, {
        isForced: false,
        losesCommits: false,
        taskIds: [],
      })
    },
    async makeAgain() {
      // Git was killed while it wrote the files, before anything was put back.
      const isHalfWritten = (await findRegisteredWorktree(repo, path))?.locked === 'initializing'
      // Git wants `--force` twice to remove a locked worktree, and one it was still initializing
      // is locked.
      if (isHalfWritten) await git('worktree', 'remove', '--force', '--force', path)
      // With `--force`, Git accepts a path that is still registered although its folder is gone.
      if (!existsSync(path)) await git('worktree', 'add', '--quiet', '--force', path, 'topic')
      await removed.putBack(repo, { repoId, path, branch: 'topic' })
    },
    [Symbol.dispose]() {
      // What was handed to `onRelease` is ended before the database closes.
      for (const release of releases) release()
      db.close()
      kit[Symbol.dispose]()
    },
  }
}

const [repositoryPath, dataDir] = process.argv.slice(2)
if (import.meta.filename === process.argv[1] && repositoryPath && dataDir) {
  using remover = await openRemover(repositoryPath, dataDir)
  console.log('ready')
  for (;;) {
    await remover.remove()
    await remover.makeAgain()
  }
}
