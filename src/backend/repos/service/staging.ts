/*
 * Stages files and resolves conflicts so that only content the caller was shown goes into the
 * index. Staging fills an index of its own, then puts entries that differ from what was shown back
 * to their earlier state. Resolving checks every path, holds the files, moves the old ones to the
 * trash if there is one, and only then writes the chosen side to the working tree and the index.
 * Both finish the files that do match before they raise an error naming those that were kept.
 */
import { lstat, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import type { SeenFile } from '#common/git/seen-files.ts'
import type { ConflictSide, RemovalOptions } from '#common/git/status.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { ancestorsOf, normalizePath } from '#backend/git/paths.ts'
import { splitNul } from '#backend/git/parsers/split-nul.ts'
import { isUnreadableName, lookupBatches, mostNamedPaths } from '#backend/git/process/safe-arguments.ts'
import type { OwnIndex } from '../checkout/own-index.ts'
import { byteName } from '../checkout/place.ts'
import { stageFromIndex, throwUnlessDone } from '../checkout/tree-moves.ts'
import { commandFailed } from '../errors/git-command-error.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import { runGit } from '../facade/run-git.ts'
import { moveToTrash } from '../files/trash.ts'
import { resolveWorktreeFilePath } from '../files/worktree-paths.ts'
import { broaderScope, scopeOfFilePath } from '../library/change-scopes.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { findAtPath } from '../worktrees/worktree-entry.ts'
import type { GitServiceParts } from './parts.ts'
import { findUnseen, noteFiles, throwIfKept } from './seen-files.ts'

/**
 * Git's mode for an entry whose id names a commit of another repository instead of a blob.
 */
const submoduleMode = '160000'

/** When in doubt, git is asked and says what is wrong. */
const mayExist = async (path: string) =>
  isUnreadableName(path) ||
  lstat(path).then(
    () => true,
    (err: unknown) => codeOf(err) !== 'ENOENT' && codeOf(err) !== 'ENOTDIR',
  )

/** A worktree of the repository itself stays out: it would be committed as a submodule that nobody can fetch. */
async function stageWithoutWorktrees(
  repo: RepositoryHandle,
  paths: readonly string[],
  index: OwnIndex,
): Promise<string[]> {
  // `nested` holds the repositories met among the paths. The worktree list is read only if there
  // are some, and it is read fresh so that a worktree added a moment ago is recognized.
  const nested = await repo.staging.stageFiles(paths, { index })
  const worktrees = nested.length > 0 ? await repo.worktrees.getWorktrees({ force: true }) : []
  const found = await Promise.all(nested.map((path) => findAtPath(worktrees, join(repo.path, path))))
  await repo.staging.unstageFiles(
    nested.filter((_, at) => found[at]),
    { index },
  )
  // Worktrees that were just unstaged are still part of the answer.
  return nested
}

/**
 * Sorts the chosen paths into changed files that status knows, untracked files found in one
 * listing, and a rest that is staged by name. No paths at all means the whole worktree.
 */
async function stageChosen(repo: RepositoryHandle, paths: readonly string[], index: OwnIndex): Promise<string[]> {
  if (paths.length === 0) return stageWithoutWorktrees(repo, ['.'], index)
  const chosen = new Set(paths.map((path) => normalizePath(path)))
  // Untracked files are listed only when there are too many paths to name. Otherwise the list
  // stays empty and chosen untracked paths end up in `rest`.
  const [{ files }, untracked] = await Promise.all([
    repo.status.readStatus({ untracked: 'no', branch: false }),
    chosen.size > mostNamedPaths ? repo.status.getUntrackedFiles() : [],
  ])
  // Choosing the folder `src` also chooses `src/a/b.ts`, because one of its ancestors is in the
  // set.
  const isChosen = (path: string) => [...ancestorsOf(path), path].some((each) => chosen.has(each))
  // A rename in the working tree has two halves.
  const changed = files
    .filter(({ path, wip, conflicted }) => (wip || conflicted) && isChosen(path))
    .flatMap(({ path, originalPath, workingTreeStatus }) =>
      workingTreeStatus === 'R' && originalPath ? [path, originalPath] : path,
    )
  // A path whose deletion is staged may be back on disk as an untracked file, so it is not counted
  // as being in the index and stays among `others`.
  const inIndex = files.filter(({ indexStatus }) => indexStatus !== 'D').map(({ path }) => path)
  // This compares whole paths, so a chosen folder stays in `others` even when changed files below
  // it were taken already. Its untracked files are staged with the rest.
  const others = chosen.difference(new Set([...changed, ...inIndex]))
  const added = untracked.map(({ path }) => path).filter((path) => others.has(path))
  // If the list is not accepted, only the changed files are staged here, and the untracked ones
  // remain in `others` to be named below.
  if (await repo.staging.stageListedFiles([...changed, ...added], { index }))
    for (const path of added) others.delete(path)
  else await repo.staging.stageFiles(changed, { index, tracked: true })
  const rest = [...others]
  // `git add` fails on a path that matches nothing, so vanished ones are dropped. Deletions of
  // tracked files are not lost by this: they are in `changed`.
  const exists = await Promise.all(rest.map((path) => mayExist(join(repo.path, path))))
  return stageWithoutWorktrees(
    repo,
    rest.filter((_, at) => exists[at]),
    index,
  )
}

/** Answers the files that are no longer what the person saw. They stay as the checkout's own index has them. */
async function takeOutUnseen(
  lib: GitLibrary,
  repo: RepositoryHandle,
  seen: readonly SeenFile[],
  { env }: OwnIndex,
): Promise<string[]> {
  // Files without a working id cannot be compared and are left as they were staged.
  const shown = new Map(seen.flatMap(({ path, working }) => (working ? [[path, working]] : [])))
  if (shown.size === 0) return []
  const list = ['ls-files', '--stage', '-z', '--']
  const batches = lookupBatches([...shown.keys()], list)
  const listEntries = async (of?: NodeJS.ProcessEnv) => {
    const listed = batches.map((batch) => runGit(lib, repo.path, [...list, ...batch], { env: of }))
    const entries = (await Promise.all(listed)).flatMap(({ stdout }) => splitNul(stdout))
    // An entry reads `100644 <id> 0`, a tab and the path, so the text after the first tab is the
    // key. A conflicted path has several entries, which stay together in one group.
    return Map.groupBy(entries, (entry) => entry.slice(entry.indexOf('\t') + 1))
  }
  // The first listing reads the checkout's own index, the second the one that was just staged
  // into.
  const [before, now] = await Promise.all([listEntries(), listEntries(env)])
  const unseen = [...shown].flatMap(([path, id]) => {
    const [old, staged] = [before, now].map((entries) => entries.get(path)?.join('\0'))
    // A file is fine if staging changed nothing about it or if the staged id is the one shown. A
    // file deleted since then has no staged entry, which matches no id, so its deletion is taken
    // back too.
    return old === staged || staged?.split(' ')[1] === id ? [] : [path]
  })
  // Mode 0 removes the path from the index, and the earlier entries after it put it back. A file
  // that was untracked before has none and is just removed.
  const entries = unseen.flatMap((path) => [`0 ${shown.get(path)}\t${path}`, ...(before.get(path) ?? [])])
  const stdin = entries.map((entry) => `${entry}\0`).join('')
  if (unseen.length > 0) await runGit(lib, repo.path, ['update-index', '-z', '--index-info'], { env, stdin })
  return unseen
}

export function createStagingOperations({ lib, events, trash }: Pick<GitServiceParts, 'lib' | 'events' | 'trash'>) {
  return {
    /**
     * Without paths, everything. A path that an agent has removed meanwhile is passed over. Answers the repositories among
     * the files, whose own ones are not staged.
     */
    stage: repositoryOperation(
      lib,
      async (repo, paths: readonly string[] = [], seen: readonly SeenFile[] = []): Promise<string[]> => {
        const unseen: string[] = []
        const nested = await lib.checkouts.withOwnIndex(repo.path, async (index) => {
          const found = await stageChosen(repo, paths, index)
          unseen.push(...(await takeOutUnseen(lib, repo, seen, index)))
          return found
        })
        // Raised outside the callback, which thereby ends normally for the files that do match.
        throwIfKept(unseen)
        return nested
      },
    ),

    resolveConflicts: repositoryOperation(
      lib,
      async (repo, paths: readonly string[], side: ConflictSide, options?: RemovalOptions) => {
        // Here an empty list is an error, whereas for `stage` it means everything.
        if (paths.length === 0) throw commandFailed('Choose at least one file to resolve')
        const conflicts = new Map((await repo.status.getConflictingFiles()).map((file) => [file.path, file]))
        // Every path is checked before a file is touched, so one that is not in conflict stops the
        // whole request. Duplicates are dropped first.
        const asked = [...new Set(paths)].map((path) => {
          const conflict = conflicts.get(path)
          if (!conflict) throw commandFailed(`Not a conflicted file: ${path}`)
          // The chosen side may have deleted the file and so have no id. The line that removes the
          // path from the index needs one all the same, and any of the three will do.
          const { oid: anyId } = (conflict.base ?? conflict.current ?? conflict.incoming)!
          return { path, version: conflict[side], anyId }
        })

        const bin = options?.permanent ? undefined : trash
        const root = await realpath(repo.path)
        for (const { path } of asked) await resolveWorktreeFilePath(root, path, 'resolve')
        // The first look comes before the comparison with what was shown, so that a write during
        // the comparison is noticed by `findWritten` later.
        const findWritten = noteFiles(root, paths)
        const unseen = await findUnseen(repo, root, [...new Set(paths)], options?.seen)
        const chosen = asked.filter(({ path }) => !unseen.has(path))
        // Once the second names are gone: that changes the files' times, and views must know the last ones.
        using announcement = new DisposableStack()
        // Disposal runs in reverse order of declaration, so this comes after `held` is released,
        // and it also runs when a step below throws.
        announcement.defer(() => {
          const scope = chosen.map(({ path }) => scopeOfFilePath(path)).reduce(broaderScope, 'worktree-state')
          events.emit('git-changed', { repoPath: repo.path, scopes: [scope] })
        })
        await using held = await lib.checkouts.hold(
          repo.path,
          chosen.map(({ path }) => path),
        )
        const late = options?.seen ? findWritten() : new Set()
        // `held.files` is read by position and has to keep the order of `chosen`.
        const copies = chosen.flatMap((file, at) => {
          const { name, facts } = held.files[at]!
          if (late.has(file.path)) {
            unseen.add(file.path)
            return []
          }
          return { ...file, facts, targets: name === undefined ? [] : [name], origins: [join(root, file.path)] }
        })
        // Only files that reached the trash are resolved. A failure is kept for later so that the
        // completed ones still get their index entries.
        const { completed, failure } = bin ? await moveToTrash(bin, copies) : { completed: copies }
        const resolved = completed.map((file) => ({ ...file, bytes: byteName(file.path) }))
        // A file that the chosen side deleted has no version and counts as removed.
        const { files = [], removed = [] } = Object.groupBy(resolved, ({ version }) =>
          !version ? 'removed' : version.mode === submoduleMode ? 'submodules' : 'files',
        )
        const outcome = await lib.checkouts.change(root, {
          reason: 'resolve',
          keepsOldFiles: bin && true,
          async prepare(draft) {
            const paths = files.map(({ path }) => path)
            // This has to precede the `update-index` below, which removes the conflict stages that
            // `--ours` and `--theirs` refer to.
            await stageFromIndex(draft, paths, side === 'current' ? '--ours' : '--theirs')
            const lines = resolved.map(({ version, anyId, bytes }) => {
              // The mode 0 line clears all stages of the path, and the line after it adds the
              // chosen version as a normal entry. For a deleted file the first line is enough.
              const gone = `0 ${anyId}\t${bytes}\0`
              return version ? `${gone}${version.mode} ${version.oid}\t${bytes}\0` : gone
            })
            // `latin1` writes one byte per character, so the names from `byteName` are not encoded
            // a second time.
            const stdin = Buffer.from(lines.join(''), 'latin1')
            if (lines.length > 0) await draft.inPlace(['update-index', '-z', '--index-info'], { stdin })
            // A submodule keeps the commit that it has checked out, whichever side was chosen.
            return [...files, ...removed].map(({ bytes, facts }) => ({ path: bytes, facts }))
          },
        })
        throwUnlessDone(outcome)
        if (failure) throw failure
        throwIfKept(unseen)
        return { trashed: bin !== undefined && copies.some(({ targets }) => targets.length > 0) }
      },
    ),
  }
}
