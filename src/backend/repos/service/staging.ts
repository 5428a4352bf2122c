import { lstat, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import type { ConflictSide } from '#common/git/status.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { ancestorsOf, normalizePath } from '#backend/git/paths.ts'
import { isUnreadableName } from '#backend/git/process/safe-arguments.ts'
import { stageFromIndex, throwUnlessDone } from '../checkout/tree-moves.ts'
import { commandFailed } from '../errors/git-command-error.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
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
        for (const { path } of chosen) await resolveWorktreeFilePath(root, path, 'resolve')
        await using held = await lib.checkouts.hold(
          repo.path,
          chosen.map(({ path }) => path),
        )
        const copies = chosen.map((file, at) => {
          const { name, facts } = held.files[at]!
          return { ...file, facts, targets: name === undefined ? [] : [name], origins: [join(root, file.path)] }
        })
        const { completed, failure } = bin ? await moveToTrash(bin, copies) : { completed: copies }
        const resolved = completed.map((file) => ({ ...file, bytes: Buffer.from(file.path).toString('latin1') }))
        const { files = [], removed = [] } = Object.groupBy(resolved, ({ version }) =>
          !version ? 'removed' : version.mode === submoduleMode ? 'submodules' : 'files',
        )
        try {
          const outcome = await lib.checkouts.change(root, {
            reason: 'resolve',
            keepsOldFiles: bin && true,
            async prepare(draft) {
              const paths = files.map(({ path }) => path)
              await stageFromIndex(draft, paths, side === 'current' ? '--ours' : '--theirs')
              const lines = resolved.map(({ version, bytes }) => {
                const gone = `0 ${'0'.repeat(40)}\t${bytes}\0`
                return version ? `${gone}${version.mode} ${version.oid}\t${bytes}\0` : gone
              })
              const stdin = Buffer.from(lines.join(''), 'latin1')
              if (lines.length > 0) await draft.inPlace(['update-index', '-z', '--index-info'], { stdin })
              // A submodule keeps the commit that it has checked out, whichever side was chosen.
              return [...files, ...removed].map(({ bytes, facts }) => ({ path: bytes, facts }))
            },
          })
          throwUnlessDone(outcome)
        } finally {
          const scope = chosen.map(({ path }) => scopeOfFilePath(path)).reduce(broaderScope, 'worktree-state')
          events.emit('git-changed', { repoPath: repo.path, scopes: [scope] })
        }
        if (failure) throw failure
        return { trashed: bin !== undefined && copies.some(({ targets }) => targets.length > 0) }
      },
    ),
  }
}
