/*
 * Gives pages access to the files of a worktree: lists, contents, saves and deletions. Paths from
 * a request are resolved against the real root before a file is written or deleted. Saves to one
 * real file wait for each other, and deletions leave out files that are not as the caller saw
 * them. Both then announce the change by place in the worktree and by full path, so the two kinds
 * of listeners can match it.
 */
import { lstat, realpath, stat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { editHash, type FileContentsRequest, type WriteFileRequest } from '#common/git/file-contents.ts'
import type { LinesRequest } from '#common/git/found-lines.ts'
import type { RemovalOptions } from '#common/git/status.ts'
import { normalizePath, pathBelow } from '#backend/git/paths.ts'
import { goOnWithout } from '#backend/git/providers/failed-reads.ts'
import { literalPathspec } from '#backend/git/process/safe-arguments.ts'
import { commandFailed } from '../errors/git-command-error.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import { runGit } from '../facade/run-git.ts'
import { probeFileContent } from '../files/content-probe.ts'
import { validateFilePath } from '../files/file-choice.ts'
import { readFileContents } from '../files/file-contents.ts'
import { findLines } from '../files/find-lines.ts'
import { saveText } from '../files/save-text.ts'
import { deleteAll, moveToTrash } from '../files/trash.ts'
import { resolveWorktreeFilePath } from '../files/worktree-paths.ts'
import { broaderScope, scopeOfFilePath } from '../library/change-scopes.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitServiceParts } from './parts.ts'
import { findUnseen, noteFiles, throwIfKept } from './seen-files.ts'

/** Listing, reading, saving and deleting the files of a worktree. */
export function createWorktreeFileOperations({
  lib,
  events,
  trash,
}: Pick<GitServiceParts, 'lib' | 'events' | 'trash'>) {
  /** Saves one after another by real path. Otherwise two of them would both find the hash that they expect. */
  const saves = createKeyedQueue()

  /** Pages know a file by its place in the worktree, and the watch on open files by where it really is. */
  function announce(repo: RepositoryHandle, root: string, files: readonly string[]): void {
    // A file that lies outside the root has no place in it. It is still announced by its full path
    // below.
    const places = files.flatMap((file) => pathBelow(normalizePath(root), normalizePath(file)) ?? [])
    // Starts from `working-tree` and can only get broader, as the widest scope among the files
    // counts for all.
    const scope = places.map(scopeOfFilePath).reduce(broaderScope, 'working-tree')
    const paths = [...new Set([...places, ...files])]
    events.emit('git-changed', { repoPath: repo.path, scopes: [scope], paths })
  }

  async function listIgnored(repo: RepositoryHandle, ...pathspecs: string[]): Promise<string[]> {
    // `--directory` makes git name a wholly ignored folder once, with a slash at the end, instead
    // of listing what is in it.
    const args = ['ls-files', '-z', '--others', '--ignored', '--exclude-standard', '--directory', '--', ...pathspecs]
    // Each name ends with NUL, so `a\0b/\0` splits into `a`, `b/` and an empty rest, which is cut
    // off. Empty output gives an empty list.
    return (await runGit(lib, repo.path, args)).stdout.split('\0').slice(0, -1)
  }

  const listTracked = repositoryOperation(lib, (repo) => repo.revision.getTrackedFiles())

  return {
    listIgnoredEntries: repositoryOperation(lib, (repo) => listIgnored(repo)),

    /** The empty text is the root. */
    folderHoldsIgnored: repositoryOperation(lib, async (repo, folder: string): Promise<boolean> => {
      // Ends in exactly one slash, so that `src` does not match `src2/x.log`.
      const prefix = folder && validateFilePath(folder).replace(/\/?$/, '/')
      // Only the top folder: git fails on a path that lies inside a folder which it would name as a whole.
      const entries = await listIgnored(repo, ...(prefix ? [literalPathspec(prefix.split('/')[0]!)] : []))
      // Either an entry lies in the folder, or the folder lies in an ignored one. For `a/b/`, the
      // entry `a/b/x.log` matches the first way and `a/` the second.
      return entries.some((entry) => entry.startsWith(prefix) || (entry.endsWith('/') && prefix.startsWith(entry)))
    }),

    listUntrackedFolderFiles: repositoryOperation(lib, async (repo, folder: string) => {
      const found = await repo.status.getUntrackedFiles({ paths: [validateFilePath(folder)] })
      return { folder, files: found.map(({ path }) => path) }
    }),

    classifyUntrackedFile: repositoryOperation(lib, async (repo, path: string) =>
      probeFileContent(await realpath(repo.path), path),
    ),

    getFileContents: repositoryOperation(lib, (repo, request: FileContentsRequest) =>
      readFileContents(lib, repo, request),
    ),

    findLines: repositoryOperation(lib, (repo, request: LinesRequest) => findLines(lib, repo, request)),

    /** The tracked files, when the folder is the root of a trusted worktree. */
    listRepoFiles: async (folder: string): Promise<string[] | undefined> => {
      // Trust is checked before the disk is touched. `lstat` accepts `.git` as a folder or a file,
      // since a linked worktree has a file there.
      const isRoot = lib.isPathTrusted(folder) && (await lstat(join(folder, '.git')).catch(() => undefined))
      return isRoot ? listTracked(folder).catch(goOnWithout("git's list of the files")) : undefined
    },

    writeWorktreeFile: repositoryOperation(lib, async (repo, request: WriteFileRequest): Promise<{ hash: string }> => {
      const root = await realpath(repo.path)
      const { target, stats } = await resolveWorktreeFilePath(root, request.path, 'write')
      // Saving never creates a file, so one deleted meanwhile is an error.
      if (!stats) throw commandFailed(`No such file: ${request.path}`)
      // With links resolved, two names of the same file share one key in the queue and wait for
      // each other.
      const path = await realpath(target)
      const place = pathBelow(normalizePath(root), normalizePath(path))!
      await saves.run(path, () => saveText(path, request, (prepare) => lib.checkouts.replaceText(root, place, prepare)))

      // The path as requested and the real one differ when a link is involved, and listeners may
      // know either.
      announce(repo, root, [resolve(root, request.path), path])
      const saved = await stat(path).catch(() => undefined)
      // The text is saved by now. If the file cannot be looked at any more, only this event is
      // left out.
      if (saved) {
        const facts = { exists: true, sizeBytes: saved.size, mtimeMs: saved.mtimeMs }
        events.emit('file-changed', { path, ...facts, changedBySessionId: null, gitAnnounced: true })
      }
      return { hash: editHash(request.text) }
    }),

    deleteWorktreeFiles: repositoryOperation(
      lib,
      async (repo, paths: readonly string[], options?: RemovalOptions): Promise<{ trashed: boolean }> => {
        const root = await realpath(repo.path)
        // All paths are resolved before anything is deleted, so one that is refused stops the
        // whole request.
        const files = await Promise.all(
          [...new Set(paths)].map(async (path) => ({ path, ...(await resolveWorktreeFilePath(root, path, 'delete')) })),
        )
        const names = files.map(({ path }) => path)
        // Looks at the files before the comparison, so that the second look in `findWritten` also
        // catches writes made while it ran.
        const findWritten = noteFiles(root, names)
        const found = await findUnseen(repo, root, names, options?.seen)
        const unseen = options?.seen ? found.union(findWritten()) : found
        // A file that is gone already stays in the list without a target, so there is nothing to
        // remove for it.
        const entries = files
          .filter(({ path }) => !unseen.has(path))
          .map(({ path, target, stats }) => ({ path, targets: stats ? [target] : [] }))
        const bin = options?.permanent ? undefined : trash
        // A failure may come after some files are gone, so the change is announced whatever the
        // outcome.
        try {
          const { failure } = bin ? await moveToTrash(bin, entries) : await deleteAll(entries)
          if (failure) throw failure
          throwIfKept(unseen)
        } finally {
          announce(
            repo,
            root,
            files.map(({ target }) => target),
          )
        }
        return { trashed: bin !== undefined }
      },
    ),
  }
}
