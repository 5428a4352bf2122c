/*
 * Answers what changed in a repository at two depths: summaries that list files with status, line
 * counts and empty hunks, and parsed diffs with their content. A summary resolves its source into
 * a comparison, turns git's changes into summary files and, for working and base sources, adds the
 * untracked files from the shared status snapshots. Both lists are then joined so that a path in
 * both appears once. File diffs go through the same comparison, but take validated choices of
 * paths instead of listing everything.
 */
import type { Stats } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { Diff, DiffFileReference, DiffSource, DiffSummary, DiffSummaryFile } from '#common/git/diffs.ts'
import { stagedRevision, uncommittedRevision } from '#common/git/revisions.ts'
import type { _GitFileChange } from '#backend/git/records/file-change.ts'
import { parseDiffWithBudget, statusWords } from '../diffs/changed-files.ts'
import { diffFileChoices } from '../diffs/chosen-files.ts'
import { resolveComparison } from '../diffs/comparison.ts'
import { untrackedConcurrency } from '../diffs/search-text.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import { validateFileChoice } from '../files/file-choice.ts'
import type { StatusSnapshots } from '../files/status-snapshots.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitServiceParts } from './parts.ts'

const linkMode = '120000'

/**
 * A deleted file has only an old mode, so its mode goes to `oldMode`. Missing line counts become
 * 0, and a status letter without a word in the table becomes 'modified'.
 */
function toSummaryFile({ path, originalPath, status: letter, stats, mode }: _GitFileChange): DiffSummaryFile {
  const status = statusWords[letter as keyof typeof statusWords] ?? 'modified'
  return {
    path,
    ...(originalPath !== undefined && { oldPath: originalPath }),
    status,
    additions: stats?.additions ?? 0,
    deletions: stats?.deletions ?? 0,
    hunks: [],
    ...(mode && { [status === 'deleted' ? 'oldMode' : 'mode']: mode }),
  }
}

/**
 * Inode 42 with a birth time of 1000 ms gives the id "42.1000". Without a birth time there is no
 * id at all, as the inode alone could point to the wrong file.
 */
function factsOf(stats: Stats): Pick<DiffSummaryFile, 'fileId' | 'mode'> {
  const { birthtimeMs, ino } = stats
  return {
    ...(stats.isSymbolicLink() && { mode: linkMode }),
    // A new file may get the number of one that was deleted.
    ...(birthtimeMs > 0 && { fileId: `${ino}.${birthtimeMs}` }),
  }
}

/**
 * Each path once, as views expect. A file that has left the index and is there again has changed; git lists it as deleted or
 * moved, and as untracked. One that is being staged may be in both lists, too.
 */
function joinRecreated(changed: readonly DiffSummaryFile[], untracked: readonly DiffSummaryFile[]): DiffSummaryFile[] {
  // The untracked entry wins over the changed one for the same path. If git lists `a` as deleted
  // and also as untracked, the deleted entry is dropped and `a` is reported once, as modified.
  const present = new Set(untracked.map(({ path }) => path))
  // Holds the deleted paths and the old names of moved files. After a rename of `a` to `b` with a
  // new untracked `a`, `b` stays as it is and `a` becomes modified rather than added.
  const left = new Set(changed.map(({ path, oldPath, status }) => (status === 'deleted' ? path : oldPath)))
  return [
    ...changed.filter(({ path }) => !present.has(path)),
    ...untracked.map((file) => (left.has(file.path) ? { ...file, status: 'modified' as const } : file)),
  ]
}

export function createDiffReads({ lib }: Pick<GitServiceParts, 'lib'>, snapshots: StatusSnapshots) {
  async function listUntrackedAsAdded(repo: RepositoryHandle): Promise<DiffSummary> {
    const { files, folders } = await snapshots.read(repo)
    // A file may vanish between the snapshot and this look. Its check is then rejected, and the
    // file stays listed as added, just without id and mode. Results are matched to paths by
    // position.
    const checks = await mapSettledWithConcurrency(files, untrackedConcurrency, (path) => lstat(join(repo.path, path)))
    return {
      files: checks.map((check, at) => ({
        path: files[at]!,
        status: 'added',
        hunks: [],
        ...(check.status === 'fulfilled' && factsOf(check.value)),
      })),
      untrackedFolders: folders.map((folder) => ({ ...folder })),
    }
  }

  async function listChanged(repo: RepositoryHandle, source: DiffSource): Promise<DiffSummaryFile[]> {
    const { from, rev } = await resolveComparison(repo, source)
    // A comparison that ends in the uncommitted state is asked for by leaving the second revision
    // out.
    return (await repo.diff.getDiffStatus(from, rev === uncommittedRevision ? undefined : rev)).map(toSummaryFile)
  }

  const summarize = repositoryOperation(lib, async (repo, source: DiffSource): Promise<DiffSummary> => {
    // Commit and range sources name recorded states, which untracked files are no part of, so
    // nothing is read for them and both untracked lists end up empty.
    const [changed, untracked] = await Promise.all([
      listChanged(repo, source),
      source.kind === 'working' || source.kind === 'base' ? listUntrackedAsAdded(repo) : undefined,
    ])
    return {
      files: joinRecreated(changed, untracked?.files ?? []),
      untrackedFolders: untracked?.untrackedFolders ?? [],
    }
  })

  const wholeDiff = (rev: string) =>
    repositoryOperation(lib, async (repo): Promise<Diff> => {
      // Missing contents are parsed as an empty diff below, so a failed git call has to throw
      // here, or it would look like a repository without changes.
      const diff = await repo.diff.getDiff(rev, undefined, { renames: true, errors: 'throw' })
      return parseDiffWithBudget(diff?.contents ?? '')
    })

  return {
    diffStaged: wholeDiff(stagedRevision),
    diffUnstaged: wholeDiff(uncommittedRevision),

    diffFiles: repositoryOperation(
      lib,
      async (
        repo,
        source: DiffSource,
        files: readonly (DiffFileReference | string[])[],
        isWhole?: boolean,
      ): Promise<Diff[]> => {
        // A rename is chosen by both of its names, the new one first: path `b` with old path `a`
        // becomes [`b`, `a`].
        const choices = files.map((file) =>
          validateFileChoice(Array.isArray(file) ? file : [file.path, ...(file.oldPath ? [file.oldPath] : [])]),
        )
        return diffFileChoices(repo, await resolveComparison(repo, source), choices, isWhole === true)
      },
    ),

    diffWorkingSummary: (repoPath: string) => summarize(repoPath, { kind: 'working' }),
    diffBaseSummary: (repoPath: string, baseSha?: string) => summarize(repoPath, { kind: 'base', baseSha }),
    diffCommitSummary: (repoPath: string, hash: string) => summarize(repoPath, { kind: 'commit', hash }),
    diffRangeSummary: (repoPath: string, { from, to }: { from: string; to: string }) =>
      summarize(repoPath, { kind: 'range', from, to }),
  }
}
