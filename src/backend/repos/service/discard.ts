import { lstat, realpath, rmdir } from 'node:fs/promises'
import { join, relative } from 'node:path'
import type { DiscardOptions } from '#common/git/status.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { ancestorsOf, normalizePath } from '#backend/git/paths.ts'
import { isUnreadableName, literalPathspec } from '#backend/git/process/safe-arguments.ts'
import type { GitStatusFile } from '#backend/git/records/status.ts'
import { byteName } from '../checkout/place.ts'
import { factsOf } from '../checkout/swap-files.ts'
import { stageFromIndex, throwUnlessDone } from '../checkout/tree-moves.ts'
import { commandFailed, GitCommandError } from '../errors/git-command-error.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import { runGit } from '../facade/run-git.ts'
import { deleteAll, moveToTrash } from '../files/trash.ts'
import { resolveWorktreeFilePath } from '../files/worktree-paths.ts'
import { broaderScope, scopeOfFilePath } from '../library/change-scopes.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitServiceParts } from './parts.ts'
import { findUnseen, noteFiles, throwIfKept } from './seen-files.ts'

/** What discarding one file takes; all lists hold paths relative to the root. */
interface DiscardStep {
  /** The chosen path, as it was asked for. */
  path: string
  remove: string[]
  unstage: string[]
  restore: string[]
}

/** A chosen folder stands for all that is below it. */
function groupByChosenPath<File extends { path: string }>(
  chosen: readonly string[],
  files: readonly File[],
  changed: readonly { path: string }[] = files,
): Map<string | undefined, File[]> {
  const isChosen = new Set(chosen)
  // A deleted file may have a folder in its place by now, whose files nobody chose.
  const folders = isChosen.difference(new Set(changed.map(({ path }) => path)))
  return Map.groupBy(
    files,
    ({ path }) =>
      ['.', ...ancestorsOf(path)].find((folder) => folders.has(folder)) ?? (isChosen.has(path) ? path : undefined),
  )
}

/** The old name of a rename is one half of it; that of a copy is another file. */
const stagedPathsOf = ({ path, originalPath, indexStatus }: GitStatusFile): string[] =>
  indexStatus === 'R' && originalPath ? [path, originalPath] : [path]

/** With `git add -N`, so that it has no version in the index. */
const isAnnounced = ({ staged, workingTreeStatus }: GitStatusFile): boolean =>
  !staged && (workingTreeStatus === 'A' || workingTreeStatus === 'R')

function planFile(chosenPath: string, file: GitStatusFile, kind: DiscardOptions['kind']): DiscardStep | undefined {
  const { path, originalPath, indexStatus, workingTreeStatus, staged, wip } = file
  if (file.conflicted) throw commandFailed(`Resolve the conflict before discarding changes to ${path}`)
  if (kind === 'staged' && staged && wip)
    throw new GitCommandError('INDEX_CHANGED', `${path} has unstaged changes too, so nothing was discarded`)
  if (kind === 'staged' ? !staged : kind === 'unstaged' && !wip) return undefined

  const announced = isAnnounced(file)
  const unstages = announced || (staged && kind !== 'unstaged')
  const isNew = announced || (unstages && /^[ARC]$/.test(indexStatus ?? ''))
  const unstage = unstages ? stagedPathsOf(file) : []
  if (file.submodule) return { path: chosenPath, remove: [], unstage, restore: [] }
  const restored = isNew ? (indexStatus === 'C' ? undefined : originalPath) : path
  return {
    path: chosenPath,
    remove: indexStatus !== 'D' && workingTreeStatus !== 'D' ? [path] : [],
    unstage,
    restore: restored ? [restored] : [],
  }
}

export function createDiscardOperations({ lib, events, trash }: Pick<GitServiceParts, 'lib' | 'events' | 'trash'>) {
  /** Whether all in the folder is untracked, so that it can go to the trash, and come back from it, in one piece. */
  async function holdsOnlyUntracked(repo: RepositoryHandle, folder: string): Promise<boolean> {
    const list = (...options: string[]) =>
      runGit(lib, repo.path, ['ls-files', ...options, '--', literalPathspec(folder)])
    const lists = await Promise.all([
      list('--cached'),
      list('--others', '--ignored', '--exclude-standard', '--directory'),
    ])
    return lists.every(({ stdout }) => stdout === '')
  }

  /** Changes nothing, so that a refusal of one path leaves all of them alone. */
  async function plan(
    repo: RepositoryHandle,
    root: string,
    paths: readonly string[],
    { kind, seen }: DiscardOptions,
    toTrash: boolean,
  ): Promise<{ steps: DiscardStep[]; unseen: Set<string> }> {
    const resolved = await Promise.all(paths.map((path) => resolveWorktreeFilePath(root, path, 'discard')))
    const chosen = new Map(resolved.map(({ target }, at) => [normalizePath(relative(root, target)) || '.', paths[at]!]))
    const names = [...chosen.keys()]
    const [status, untracked] = await Promise.all([
      repo.status.readStatus({ untracked: 'no', branch: false }),
      kind === 'staged' ? [] : repo.status.getUntrackedFiles({ paths: names }),
    ])
    const changed = [...status.files, ...untracked]
    const changedBelow = groupByChosenPath(names, status.files, changed)
    const untrackedBelow = groupByChosenPath(names, untracked, changed)
    const unseen = await findUnseen(
      repo,
      root,
      untracked.map((file) => file.path),
      seen,
    )
    const steps: DiscardStep[] = []
    for (const [name, path] of chosen) {
      const below = untrackedBelow.get(name)?.map((file) => file.path) ?? []
      const ownFiles = below.filter((file) => !file.endsWith('/'))
      const files = ownFiles.filter((file) => !unseen.has(file))
      const holdsRepository = ownFiles.length < below.length
      if (holdsRepository) steps.push({ path, remove: [], unstage: [], restore: [] })
      const mayGoWhole = toTrash && name !== '.' && files.length > 1 && files.length === below.length
      const goesWhole = mayGoWhole && (await holdsOnlyUntracked(repo, name))
      for (const file of goesWhole ? [name] : files) steps.push({ path, remove: [file], unstage: [], restore: [] })
      for (const file of changedBelow.get(name) ?? []) {
        const step = planFile(path, file, kind)
        if (step) steps.push(step)
      }
    }
    const unreadable = [...names, ...steps.flatMap(({ remove }) => remove)].filter(isUnreadableName)
    const [nameless] = await onlyFree(root, unreadable)
    if (nameless !== undefined)
      throw commandFailed(
        `Unable to discard ${nameless}: its name is not UTF-8. Rename the file, or delete it yourself`,
      )
    // Repositories within this one stay as they are. Alone, they would make a discard that does nothing look done.
    if (
      steps.length > 0 &&
      steps.every(({ remove, unstage, restore }) => [remove, unstage, restore].flat().length === 0)
    )
      throw commandFailed(`Refusing to discard a repository of its own: ${steps[0]!.path}`)
    return { steps, unseen }
  }

  return {
    /** Without paths, everything. A conflict stays a conflict. */
    unstage: repositoryOperation(lib, async (repo, paths: readonly string[] = []): Promise<void> => {
      const { files } = await repo.status.readStatus({ untracked: 'no', branch: false })
      const staged = files.filter((file) => file.staged)
      const groups = groupByChosenPath(paths.length > 0 ? paths.map((path) => normalizePath(path)) : ['.'], staged)
      groups.delete(undefined)
      const chosen = [...groups.values()].flat()
      // Git compares each file of the index with each name, which takes seconds for thousands.
      const isAll = chosen.length === staged.length && !files.some((file) => file.conflicted || isAnnounced(file))
      await repo.staging.unstageFiles(isAll && chosen.length > 0 ? ['.'] : chosen.flatMap(stagedPathsOf))
    }),

    /** Ignored files are never touched. */
    discard: repositoryOperation(
      lib,
      async (
        repo,
        paths: readonly string[],
        { kind = 'all', permanent, seen }: DiscardOptions = {},
      ): Promise<{ trashed: boolean }> => {
        const root = await realpath(repo.path)
        const bin = permanent ? undefined : trash
        const planned = await plan(repo, root, paths, { kind, seen }, bin !== undefined)
        // An untracked file just goes. Any other gets its successor in one moment, and has a second name until then.
        const isTracked = ({ unstage, restore }: DiscardStep) => unstage.length + restore.length > 0
        const listTracked = (some: readonly DiscardStep[]) => some.filter(isTracked).flatMap(({ remove }) => remove)
        const findWritten = noteFiles(root, listTracked(planned.steps))
        const unseen = planned.unseen.union(await findUnseen(repo, root, listTracked(planned.steps), seen))
        const steps = planned.steps.filter(({ remove }) => !remove.some((path) => unseen.has(path)))
        const tracked = listTracked(steps)
        // Once the second names are gone: that changes the files' times, and views must know the last ones.
        using announcement = new DisposableStack()
        announcement.defer(() => {
          const scope = steps
            .flatMap(({ remove, restore }) => [...remove, ...restore])
            .map(scopeOfFilePath)
            .reduce(broaderScope, 'working-tree')
          events.emit('git-changed', { repoPath: repo.path, scopes: [scope] })
        })
        await using held = await lib.checkouts.hold(repo.path, tracked)
        const heldFiles = new Map(tracked.map((path, at) => [path, held.files[at]!]))
        // Nothing keeps an untracked file in its place, so this is the last look before it goes.
        const untracked = steps.filter((step) => !isTracked(step)).flatMap(({ remove }) => remove)
        const late = (await findUnseen(repo, root, untracked, seen)).union(seen ? findWritten() : new Set<string>())
        const leaving = steps.filter(({ remove }) => !remove.some((path) => late.has(path)))
        const entries = leaving.map((step) => {
          const origins = step.remove.map((name) => join(root, name))
          return { ...step, origins, targets: step.remove.map((name, at) => heldFiles.get(name)?.name ?? origins[at]!) }
        })
        const { completed: done, failure } = bin ? await moveToTrash(bin, entries) : await deleteAll(entries)
        const removed = done.flatMap(({ remove }) => remove)
        const restored = done.flatMap(({ restore }) => restore)
        const gone = removed.filter((path) => !heldFiles.has(path))
        await removeEmptyFolders(root, gone, restored)
        const replaced = removed.flatMap((path) => {
          const file = heldFiles.get(path)
          return file ? [{ path, facts: file.facts }] : []
        })
        const missing = restored.filter((path) => !replaced.some((file) => file.path === path))
        const going = replaced.filter(({ path }) => !restored.includes(path))
        const free = await onlyFree(root, missing, new Set(going.map(({ facts }) => facts)))
        const outcome = await lib.checkouts.change(repo.path, {
          reason: 'discard',
          keepsOldFiles: bin && true,
          async prepare(draft) {
            const unstage = done.flatMap((step) => step.unstage)
            await repo.staging.unstageFiles(unstage, { index: draft })
            const occupied = new Set(missing).difference(new Set(free))
            await stageFromIndex(
              draft,
              restored.filter((path) => !occupied.has(path)),
            )
            const files = [...replaced, ...free.map((path) => ({ path, facts: null }))]
            return files.map((file) => ({ path: byteName(file.path), facts: file.facts, goes: going.includes(file) }))
          },
        })
        throwUnlessDone(outcome)
        if (failure) throw failure
        const occupied = missing.find((path) => !free.includes(path))
        if (occupied) throw commandFailed(`${occupied} was not restored, because something else is in its place`)
        throwIfKept(unseen.union(late))
        return { trashed: bin !== undefined && entries.some(({ targets }) => targets.length > 0) }
      },
    ),
  }
}

/**
 * Removes the folders that are empty now. Those that a restored file needs again are left, since a disk takes long to
 * make and remove thousands.
 */
async function removeEmptyFolders(root: string, removed: readonly string[], restored: readonly string[]) {
  const foldersOf = (paths: readonly string[]) => new Set(paths.flatMap((path) => [...ancestorsOf(path)]))
  const byDepth = Map.groupBy(foldersOf(removed).difference(foldersOf(restored)), (path) => path.split('/').length)
  for (const [, folders] of [...byDepth].sort(([a], [b]) => b - a))
    await Promise.all(folders.map((folder) => rmdir(join(root, folder)).catch(() => {})))
}

/**
 * What stands at a path now, or in place of one of its folders, was not chosen for discarding; git would overwrite it. On a
 * disk that doesn't tell case apart, it may be the renamed file that is `going`.
 */
async function onlyFree(
  root: string,
  paths: readonly string[],
  going: ReadonlySet<string | null> = new Set(),
): Promise<string[]> {
  const look = (path: string) => lstat(join(root, path), { bigint: true })
  const free = await Promise.all(paths.map((path) => look(path).then((stats) => going.has(factsOf(stats)), isMissing)))
  return paths.filter((_, at) => free[at])
}
