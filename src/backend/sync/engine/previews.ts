import type { ConflictPreviewFile, LandedFile, LandedOnTarget, SyncDetection } from '#common/git/branch-sync.ts'
import { degradeTo } from '#backend/git/providers/degrade.ts'
import { unlessCancelled } from '#common/async/cancellation.ts'
import type { _GitCommit } from '#backend/git/records/commit.ts'
import type { _GitFileChange } from '#backend/git/records/file-change.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import { statusWords } from '#backend/repos/diffs/changed-files.ts'
import { groupCommitsByPullRequest } from '#backend/repos/facade/pull-request-groups.ts'
import { findRewrittenFork } from '#backend/repos/facade/rewritten-target.ts'
import type { RepositoryHandle } from '#backend/repos/library/repository-handle.ts'
import { parseConflictRegions } from './conflict-regions.ts'
import { resolveEndsNow, resolveSyncTarget } from './sync-target.ts'

const maxLandedCommits = 500
const maxPreviewedLines = 50_000
const maxCommitsPerFile = 5
const previewShaLength = 7

/**
 * What merging the tip of its target into a branch would run into, without touching any working tree. By their shas: each
 * worktree has a HEAD of its own, and they share what is remembered.
 */
async function predictMergeConflicts(
  repository: RepositoryHandle,
  target: string,
  { tip, head }: { tip?: string | undefined; head?: string | undefined },
) {
  const none = { conflicts: false, files: [], treeOid: undefined }
  const prediction = head && tip && (await repository.branches.getPotentialMergeConflicts(head, tip))
  if (!prediction || prediction.status !== 'conflicts') return none
  // The old commits of a rewritten target would conflict with its new ones, but an update leaves them out.
  if (await findRewrittenFork(repository, target, { tip, head })) return none
  return {
    conflicts: true,
    files: prediction.conflict.files.map(({ path }) => path),
    treeOid: prediction.treeOid,
  }
}

export async function detectSync(
  repository: RepositoryHandle,
  requested?: string,
  branch?: string,
): Promise<SyncDetection> {
  const target = await resolveSyncTarget(repository, requested, branch)
  if (!target) return { target, head: null, conflicts: false, files: [], ahead: 0, behind: 0, diff: null }
  const ref = branch === undefined ? 'HEAD' : headsPrefix + branch
  // Once for all reads: whoever gets the answer can tell whether the branch has moved since.
  const { head, tip } = await resolveEndsNow(repository, ref, target)
  const range = `${tip ?? target}...${head ?? ref}`
  const counts = await repository.commits.getLeftRightCommitCount(range)
  // Without the counts, a branch with work of its own would pass for one that has none. One without a commit has none.
  if (!counts && head) throw new Error(`The commits between this branch and '${target}' could not be counted.`)
  const { left: behind, right: ahead } = counts ?? { left: 0, right: 0 }
  const [changes = [], { conflicts, files }] = await Promise.all([
    ahead > 0 ? repository.diff.getDiffStatus(range).catch(degradeTo(undefined, 'reading changed files')) : [],
    // Only where both have moved on is there something to merge.
    predictMergeConflicts(repository, target, behind > 0 && ahead > 0 ? { tip, head } : {}),
  ])
  const sum = (of: 'additions' | 'deletions') => changes.reduce((total, { stats }) => total + (stats?.[of] ?? 0), 0)
  return {
    target,
    head: head ?? null,
    conflicts,
    files,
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

function toLandedFile({ path, originalPath, status, stats }: _GitFileChange): LandedFile {
  return {
    path,
    ...(originalPath && { oldPath: originalPath }),
    status: statusWords[status as keyof typeof statusWords] ?? 'modified',
    ...(stats && { additions: stats.additions, deletions: stats.deletions }),
  }
}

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
  const mergeBaseSha =
    head && tip && (await repository.refs.getMergeBase(head, tip).catch(degradeTo(undefined, 'reading the merge base')))
  if (!target || !mergeBaseSha) return null
  const range = `${mergeBaseSha}..${tip}`
  const [log, files = [], mergeBase] = await Promise.all([
    repository.commits.getLog(range, { includeFiles: true, merges: 'first-parent', limit: maxLandedCommits }),
    repository.diff.getDiffStatus(range).catch(degradeTo(undefined, 'reading changed files')),
    repository.commits.getCommit(mergeBaseSha).catch(degradeTo(undefined, 'reading the merge base')),
  ])
  if (!log) throw new Error(`The commits of '${target}' could not be read.`)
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
): Promise<ConflictPreviewFile[]> {
  const target = await resolveSyncTarget(repository, requested, undefined)
  if (!target) return []
  const { head, tip } = await resolveEndsNow(repository, 'HEAD', target)
  const { files, treeOid } = await predictMergeConflicts(repository, target, { tip, head })
  if (!tip || !treeOid) return []
  const mergeBase = await repository.refs
    .getMergeBase('HEAD', tip)
    .catch(degradeTo(undefined, 'reading the merge base'))

  const previews: ConflictPreviewFile[] = []
  for (const file of files) {
    const content = await repository.revision
      .getRevisionContent(file, treeOid, { literalPath: true, stored: true })
      .catch(unlessCancelled())
    // Git ends its markers as the file ends its lines.
    const lines = content?.toString('utf8').split(/\r?\n/) ?? []
    const regions = lines.length > maxPreviewedLines ? [] : parseConflictRegions(lines)
    if (regions.length === 0) continue
    const commits = mergeBase
      ? await repository.commits
          .getLogShas(`${mergeBase}..${tip}`, { pathOrUri: file, limit: maxCommitsPerFile })
          .catch(unlessCancelled())
      : []
    previews.push({ file, regions, commits: (commits ?? []).map((sha) => sha.slice(0, previewShaLength)) })
  }
  return previews
}
