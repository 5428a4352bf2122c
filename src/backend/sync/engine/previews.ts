/*
 * Answers read-only questions about updating a branch from its target: how far the two have
 * diverged, what has landed on the target since they parted, and where an update would conflict.
 * Each question first resolves the target, then pins both ends to shas. Conflicts are predicted
 * from those commits instead of being tried out in a checkout. Detection builds on the distance
 * measurement and shares its prediction step with the conflict preview, but the two treat a failed
 * prediction differently.
 */
import type {
  BranchDistance,
  ConflictForecast,
  ConflictPreviewFile,
  LandedFile,
  LandedOnTarget,
  SyncDetection,
  SyncOperation,
} from '#common/git/branch-sync.ts'
import type { ConflictCheckResult } from '#common/git/conflict-check.ts'
import type { _GitCommit } from '#backend/git/records/commit.ts'
import type { _GitFileChange } from '#backend/git/records/file-change.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import { statusWords } from '#backend/repos/diffs/changed-files.ts'
import { groupCommitsByPullRequest } from '#backend/repos/facade/pull-request-groups.ts'
import type { RepositoryHandle } from '#backend/repos/library/repository-handle.ts'
import { parseConflictRegions } from './conflict-regions.ts'
import { syncRefusal } from './sync-error.ts'
import { resolveEndsNow, resolveSyncTarget } from './sync-target.ts'

/**
 * The caps keep answers small on a long-lived branch. Reaching the commit cap shows up as
 * `truncated`, while a file over the line cap is left out of the preview.
 */
const maxLandedCommits = 500
const maxPreviewedLines = 50_000
const maxCommitsPerFile = 5
const previewShaLength = 7

/**
 * What the update of a branch would run into, without touching any working tree. By their shas: each worktree has a HEAD of
 * its own, and they share what is remembered.
 */
const predictUpdate = (
  { branches, landed }: RepositoryHandle,
  operation: SyncOperation,
  { head, tip, target }: { head: string; tip: string; target: string },
) =>
  operation === 'merge'
    ? branches.getPotentialMergeConflicts(head, tip)
    : landed.predictReplay(head, tip, { ref: target })

/**
 * A failed prediction becomes 'unknown' with its message rather than an exception, so the distance
 * can still be shown. Two conflicting files give `conflicts: true` and their two paths.
 */
function toForecast(prediction: ConflictCheckResult): ConflictForecast {
  if (prediction.status === 'error') return { conflicts: 'unknown', files: [], unpredicted: prediction.message }
  const files = prediction.status === 'conflicts' ? prediction.conflict.files.map(({ path }) => path) : []
  return { conflicts: files.length > 0, files }
}

export async function detectSync(
  repository: RepositoryHandle,
  requested?: string,
  branch?: string,
  operation: SyncOperation = 'rebase',
): Promise<SyncDetection> {
  // `tip` is taken out here and not put back into the answer; it serves only for the prediction.
  const distance = await measureDistance(repository, requested, branch)
  const { head, tip, ahead, behind, ...rest } = distance
  // Only where both have moved on is there something to conflict.
  const forecast =
    rest.target && head && tip && ahead > 0 && behind > 0
      ? toForecast(await predictUpdate(repository, operation, { head, tip, target: rest.target }))
      : { conflicts: false, files: [] }
  return { ...rest, head, ahead, behind, ...forecast }
}

/** With the commit of the target. */
export async function measureDistance(
  repository: RepositoryHandle,
  requested?: string,
  branch?: string,
): Promise<BranchDistance & { tip: string | undefined }> {
  // Without a target, `diff` is null. With a target but no commits ahead, it is an object full of
  // zeros, so callers can tell the two apart.
  const target = await resolveSyncTarget(repository, requested, branch)
  if (!target) return { target, head: null, tip: undefined, ahead: 0, behind: 0, diff: null }
  const ref = branch === undefined ? 'HEAD' : headsPrefix + branch
  // Once for all reads: whoever gets the answer can tell whether the branch has moved since.
  const { head, tip } = await resolveEndsNow(repository, ref, target)
  // Three dots count the commits that only one side has, the target's on the left and the branch's
  // on the right. If the target has 3 of its own and the branch 2, that gives left 3 and right 2:
  // behind 3, ahead 2. The names stand in where a sha is missing.
  const range = `${tip ?? target}...${head ?? ref}`
  // A branch without a commit has none of its own.
  const counts = head ? await repository.commits.getLeftRightCommitCount(range) : { left: 0, right: 0 }
  const { left: behind, right: ahead } = counts
  // With nothing ahead there are no changes of the branch's own, so the diff is not read at all.
  const changes = ahead > 0 ? await repository.diff.getDiffStatus(range) : []
  // Files without line stats add nothing to the sums, yet still count in `files`.
  const sum = (of: 'additions' | 'deletions') => changes.reduce((total, { stats }) => total + (stats?.[of] ?? 0), 0)
  return {
    target,
    head: head ?? null,
    tip,
    ahead,
    behind,
    diff: {
      files: changes.length,
      additions: sum('additions'),
      deletions: sum('deletions'),
      paths: changes.map(({ path }) => path),
      renames: changes.flatMap(({ path, originalPath, status }) =>
        status === 'R' && originalPath ? [{ from: originalPath, to: path }] : [],
      ),
    },
  }
}

/**
 * `oldPath` and the line counts are left out, not set to undefined, when they aren't known. A
 * status letter with no word of its own is called 'modified'.
 */
function toLandedFile({ path, originalPath, status, stats }: _GitFileChange): LandedFile {
  return {
    path,
    ...(originalPath && { oldPath: originalPath }),
    status: statusWords[status as keyof typeof statusWords] ?? 'modified',
    ...(stats && { additions: stats.additions, deletions: stats.deletions }),
  }
}

/**
 * The summary is cut anew from the message, up to the first line break; 'Fix login\r\nDetails'
 * gives 'Fix login', as trimming drops the carriage return. Where there is no message, the summary
 * serves as one.
 */
function toGroupable({ sha, summary, message = summary, author, committedDate, parents, fileset, stats }: _GitCommit) {
  const [firstLine = ''] = message.split('\n', 1)
  return {
    sha,
    summary: firstLine.trimEnd(),
    message,
    author: author.name,
    date: committedDate.getTime(),
    parents,
    files: (fileset?.files ?? []).map(toLandedFile),
    ...(stats && {
      stats: { additions: stats.additions, deletions: stats.deletions, files: fileset?.files?.length ?? 0 },
    }),
  }
}

export async function readLandedOnTarget(
  repository: RepositoryHandle,
  requested?: string,
): Promise<LandedOnTarget | null> {
  const target = await resolveSyncTarget(repository, requested, undefined)
  const { head, tip } = target ? await resolveEndsNow(repository, 'HEAD', target) : {}
  // Stays empty if the target, either commit or a common ancestor is missing, and the answer is
  // then null.
  const mergeBaseSha = head && tip && (await repository.refs.getMergeBase(head, tip))
  if (!target || !mergeBaseSha) return null
  // Two dots: only what the target gained since the merge base, without the branch's own commits.
  const range = `${mergeBaseSha}..${tip}`
  const [log, files, mergeBase] = await Promise.all([
    repository.commits.getLog(range, { includeFiles: true, merges: 'first-parent', limit: maxLandedCommits }),
    repository.diff.getDiffStatus(range),
    repository.commits.getCommit(mergeBaseSha),
  ])
  // `total` counts the commits loaded here, so it is a lower bound when `truncated` is set. If the
  // range is empty, the merge base stands in as the target's tip.
  const commits = Array.from(log.commits.values(), toGroupable)
  return {
    target,
    mergeBaseSha,
    targetTipSha: commits[0]?.sha ?? mergeBaseSha,
    total: commits.length,
    truncated: log.hasMore,
    mergeBaseDate: mergeBase?.committedDate.getTime() ?? null,
    files: files.map(toLandedFile),
    groups: groupCommitsByPullRequest(commits),
  }
}

export async function previewConflicts(
  repository: RepositoryHandle,
  requested?: string,
  operation: SyncOperation = 'rebase',
): Promise<ConflictPreviewFile[]> {
  const target = await resolveSyncTarget(repository, requested, undefined)
  if (!target) return []
  const { head, tip } = await resolveEndsNow(repository, 'HEAD', target)
  const prediction = head && tip ? await predictUpdate(repository, operation, { head, tip, target }) : undefined
  // Whoever asks has been told of conflicts, and must not hear that there are none.
  if (prediction?.status === 'error') throw syncRefusal(prediction.message)
  // An empty list covers every case with nothing to show: an end that doesn't resolve, a clean
  // prediction, or conflicts without a tree to read the files from.
  if (!tip || prediction?.status !== 'conflicts' || !prediction.treeOid) return []
  const { conflict, treeOid } = prediction
  const mergeBase = await repository.refs.getMergeBase('HEAD', tip)

  const previews: ConflictPreviewFile[] = []
  for (const { path: file } of conflict.files) {
    // Read from the predicted tree, whose files hold the conflict markers, and not from the
    // working tree, which has none of them.
    const content = await repository.revision.getRevisionContent(file, treeOid, { literalPath: true, stored: true })
    // Git ends its markers as the file ends its lines.
    const lines = content?.toString('utf8').split(/\r?\n/) ?? []
    // The final newline yields one more, empty entry, so 49,999 terminated lines are the most that
    // get parsed. A file without regions is skipped, and so may be missing here though it was
    // forecast.
    const regions = lines.length > maxPreviewedLines ? [] : parseConflictRegions(lines)
    if (regions.length === 0) continue
    // Names the target's commits since the merge base that touched this file, as the likely other
    // side of the conflict. Without a merge base the regions are still shown, with no commits.
    const commits = mergeBase
      ? await repository.commits.getLogShas(`${mergeBase}..${tip}`, { pathOrUri: file, limit: maxCommitsPerFile })
      : []
    previews.push({ file, regions, commits: commits.map((sha) => sha.slice(0, previewShaLength)) })
  }
  return previews
}
