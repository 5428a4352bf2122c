/*
 * Fills in what a commit record lacks by asking the git provider and writing the answers back
 * through `commit.update`. A commit with a sha gets its previous revision and its stash files or
 * full details side by side, while uncommitted changes take their files from the working tree
 * status. The commit object is the shared state, so later steps read what earlier ones stored.
 */
import { isSha, missingRevision, stagedRevision } from '#common/git/revisions.ts'
import type { _GitCommit, FullDetailsOptions } from '../records/commit.ts'
import type { _GitFileChange } from '../records/file-change.ts'
import { statusFileToChanges } from '../records/status.ts'
import type { CliGitProvider } from '../providers/cli-git-provider.ts'

/** What to compare the commit, or its one selected file, against. */
export async function getPreviousSha(provider: CliGitProvider, commit: _GitCommit): Promise<string | undefined> {
  const { repoPath, file, parents } = commit
  const known = file ? file.previousSha : parents[0]
  if (known && isSha(known)) {
    // A file's previous sha is returned but not stored here, since it may differ from the commit's
    // first parent.
    if (!file) commit.update({ resolvedPreviousSha: known })
    return known
  }
  const revision = commit.isUncommitted ? 'HEAD' : `${commit.sha}^`
  // Passing the path narrows the lookup to one file, under its old name where it was renamed.
  const { sha } = await provider.revision.resolveRevision(repoPath, revision, file && (file.originalPath ?? file.path))
  const resolvedPreviousSha = sha === missingRevision ? undefined : sha
  commit.update({ resolvedPreviousSha })
  return resolvedPreviousSha
}

/** Loads message, parents and files into the commit. */
export async function ensureFullDetailsCore(
  provider: CliGitProvider,
  commit: _GitCommit,
  options: FullDetailsOptions = {},
): Promise<void> {
  if (commit.isUncommitted) return loadUncommitted(provider, commit, options)
  const { repoPath, sha } = commit
  const withFiles = (files: _GitFileChange[]) => ({ ...commit.fileset, files })

  async function loadStash() {
    const files = await provider.stash.getStashCommitFiles(repoPath, sha)
    commit.update({ fileset: files.length > 0 ? withFiles(files) : undefined, stashUntrackedFilesLoaded: true })
  }
  async function loadCommit() {
    const full = await provider.commits.getCommit(repoPath, sha)
    if (full)
      commit.update({
        parents: full.parents,
        summary: full.summary,
        message: full.message,
        fileset: withFiles(full.anyFiles ?? []),
      })
  }
  // `getPreviousSha` reads `parents` before `loadCommit` can replace them, so a commit without
  // parents yet asks git instead.
  await Promise.all([commit.refType === 'stash' ? loadStash() : loadCommit(), getPreviousSha(provider, commit)])
  commit.update({ recomputeStats: true })
}

async function loadUncommitted(
  provider: CliGitProvider,
  commit: _GitCommit,
  { include, workingTreeStamp }: FullDetailsOptions,
) {
  const { repoPath, isUncommittedStaged } = commit
  const status =
    workingTreeStamp !== undefined || include?.uncommittedFiles
      ? await provider.status.getStatus(repoPath, { untracked: 'all' })
      : undefined
  if (status) {
    // Staged changes leave out unstaged entries; the working tree keeps both kinds.
    const files = status.files.flatMap(statusFileToChanges).filter(({ staged }) => staged || !isUncommittedStaged)
    const pathspec = commit.fileset?.filtered?.pathspec
    commit.update({ fileset: pathspec ? { filtered: { files, pathspec } } : { files }, workingTreeStamp })
  }
  commit.update({ recomputeStats: true })
  if (!include?.stats) return
  const { stats } = commit
  const counted = await provider.diff.getChangedFilesCount(repoPath, isUncommittedStaged ? stagedRevision : 'HEAD')
  // A file breakdown that is already there outlives the new count, and the flag set above is
  // withdrawn because these totals come from git.
  if (counted) commit.update({ stats: { ...counted, files: stats?.files ?? counted.files }, recomputeStats: false })
}
