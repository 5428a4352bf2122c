import { lstat, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import type { ConflictSide } from '#common/git/status.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { ancestorsOf, normalizePath } from '#backend/git/paths.ts'
import { isUnreadableName } from '#backend/git/process/safe-arguments.ts'
import { commandFailed } from '../errors/git-command-error.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import { runGit } from '../facade/run-git.ts'
import { moveToTrash } from '../files/trash.ts'
import { resolveWorktreeFilePath } from '../files/worktree-paths.ts'
import { broaderScope, scopeOfFilePath } from '../library/change-scopes.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { findAtPath } from '../worktrees/worktree-entry.ts'
import type { GitServiceParts } from './parts.ts'

const submoduleMode = '160000'

/** When in doubt, git is asked and says what is wrong. */
const mayExist = async (path: string) =>
  isUnreadableName(path) ||
  lstat(path).then(
    () => true,
    (err: unknown) => codeOf(err) !== 'ENOENT' && codeOf(err) !== 'ENOTDIR',
  )

/** A worktree of the repository itself stays out: it would be committed as a submodule that nobody can fetch. */
async function stageWithoutWorktrees(repo: RepositoryHandle, paths: readonly string[]): Promise<string[]> {
  const nested = await repo.staging.stageFiles(paths)
  const worktrees = nested.length > 0 ? await repo.worktrees.getWorktrees({ force: true }) : []
  const found = await Promise.all(nested.map((path) => findAtPath(worktrees, join(repo.path, path))))
  await repo.staging.unstageFiles(nested.filter((_, at) => found[at]))
  return nested
}

export function createStagingOperations({ lib, events, trash }: Pick<GitServiceParts, 'lib' | 'events' | 'trash'>) {
  return {
    /**
     * Without paths, everything. A path that an agent has removed meanwhile is passed over. Answers the repositories among
     * the files, whose own ones are not staged.
     */
    stage: repositoryOperation(lib, async (repo, paths: readonly string[] = []): Promise<string[]> => {
      if (paths.length === 0) return stageWithoutWorktrees(repo, ['.'])
      const chosen = new Set(paths.map((path) => normalizePath(path)))
      const { files } = await repo.status.readStatus({ untracked: 'no', branch: false })
      const isChosen = (path: string) => [...ancestorsOf(path), path].some((each) => chosen.has(each))
      // A rename in the working tree has two halves.
      const changed = files
        .filter(({ path, wip, conflicted }) => (wip || conflicted) && isChosen(path))
        .flatMap(({ path, originalPath, workingTreeStatus }) =>
          workingTreeStatus === 'R' && originalPath ? [path, originalPath] : path,
        )
      const inIndex = files.filter(({ indexStatus }) => indexStatus !== 'D').map(({ path }) => path)
      const others = [...chosen.difference(new Set([...changed, ...inIndex]))]
      const exists = await Promise.all(others.map((path) => mayExist(join(repo.path, path))))
      const present = others.filter((_, at) => exists[at])
      await repo.staging.stageFiles(changed, { tracked: true })
      return stageWithoutWorktrees(repo, present)
    }),

    resolveConflicts: repositoryOperation(
      lib,
      async (repo, paths: readonly string[], side: ConflictSide, options?: { permanent?: boolean }) => {
        if (paths.length === 0) throw commandFailed('Choose at least one file to resolve')
        const conflicts = new Map((await repo.status.getConflictingFiles()).map((file) => [file.path, file]))
        const chosen = [...new Set(paths)].map((path) => {
          const conflict = conflicts.get(path)
          if (!conflict) throw commandFailed(`Not a conflicted file: ${path}`)
          return { path, version: conflict[side] }
        })

        const bin = options?.permanent ? undefined : trash
        const root = await realpath(repo.path)
        const copies = await Promise.all(
          (bin ? chosen : []).map(async (file) => {
            const { target, stats } = await resolveWorktreeFilePath(root, file.path, 'resolve')
            return { ...file, targets: stats?.isFile() ? [target] : [] }
          }),
        )
        const { completed = chosen, failure } = bin ? await moveToTrash(bin, copies) : {}
        const done = Object.groupBy(completed, ({ version }) =>
          !version ? 'removed' : version.mode === submoduleMode ? 'submodules' : 'files',
        )
        const [files, removed] = [done.files, done.removed].map((group = []) => group.map(({ path }) => path))
        try {
          await repo.operations.restore(files!, { side: side === 'current' ? 'ours' : 'theirs' })
          await repo.staging.stageFiles(files!, { tracked: true })
          // Adding a submodule would stage the commit that it has checked out, whichever side was chosen.
          for (const { path, version } of done.submodules ?? [])
            await runGit(lib, repo.path, ['update-index', '--cacheinfo', `${submoduleMode},${version!.oid},${path}`])
          await repo.staging.removeFiles(removed!, { force: true })
        } catch (err) {
          // Somebody else holds the index. Where the files stayed away, the next `git add` would settle on their deletion.
          const args = ['checkout-index', '--quiet', `--stage=${side === 'current' ? 2 : 3}`, '-z', '--stdin']
          await runGit(lib, repo.path, args, { stdin: files!.join('\0'), errors: 'ignore' })
          throw err
        } finally {
          const scope = chosen.map(({ path }) => scopeOfFilePath(path)).reduce(broaderScope, 'worktree-state')
          events.emit('git-changed', { repoPath: repo.path, scopes: [scope] })
        }
        if (failure) throw failure
        return { trashed: copies.some(({ targets }) => targets.length > 0) }
      },
    ),
  }
}
