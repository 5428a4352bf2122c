/*
 * Builds the summary of a task from its stored record. The links are split by kind, and issues and
 * pull requests each get their own shape. The pull request links come first, because both the
 * `ciFailing` flag and the choice of notices are worked out from them. Nothing here changes the
 * record or reads from elsewhere, so the result depends on the argument alone.
 */
import type { PlannedPlaceSummary, TaskIssueLink, TaskPrLink, TaskSummary } from '#common/tasks/task-summary.ts'
import type { PlannedPlace } from '#backend/storage/tables/planned-places.ts'
import type { TaskLinkBinding } from '#backend/storage/tables/task-links.ts'
import type { TaskRecord } from '#backend/storage/tables/task-records.ts'

/**
 * Optional fields are spread in only when they hold something, so a reader finds them absent
 * rather than null, false or empty. `worktreeEntries`, `fsResourceIds` and `relations` are handed
 * over uncopied, so a change to them in the summary would reach the record too.
 */
export function toTaskSummary(task: TaskRecord): TaskSummary {
  const { manualOrder, groupId, relations, archiveSuggestionDismissedAt, archivedAt, plannedPlaces } = task
  const prLinks = task.links.filter(({ link }) => link.kind === 'pr').map(toPrLink)
  // Stays undefined when the record has no notices. A list that the filter empties is dropped by
  // the `length` check below.
  const notices = task.notices?.filter(({ kind, linkUrl }) => noticeApplies(kind, linkUrl, prLinks))
  return {
    id: task.id,
    name: task.name,
    createdAt: task.createdAt,
    updatedAt: task.updatedAt,
    status: task.status,
    hold: task.hold,
    projectId: task.projectId,
    ...(manualOrder && { manualOrder }),
    ...(groupId && { groupId }),
    prompt: task.prompt,
    worktreeEntries: task.worktreeEntries,
    issueLinks: taskIssueLinks(task),
    prLinks,
    fsResourceIds: task.fsResourceIds,
    ...(relations?.length && { relations }),
    folderPath: task.folderPath,
    ...(archiveSuggestionDismissedAt && { archiveSuggestionDismissedAt }),
    ...(archivedAt && { archivedAt }),
    ...(task.hasLaunchSession && { hasLaunchSession: true }),
    ...(task.starred && { starred: true }),
    ...(!task.hasHadSession && !task.hasLaunchSession && { notStarted: true }),
    ...(plannedPlaces?.length && { plannedPlaces: plannedPlaces.map(toPlannedPlace) }),
    ...(prLinks.some(hasFailingChecks) && { ciFailing: true }),
    ...(notices?.length && { notices }),
  }
}

/**
 * Links of other kinds are ignored. A missing identifier becomes an empty string here, while
 * `toPrLink` passes it on as it is.
 */
export function taskIssueLinks({ links }: Pick<TaskRecord, 'links'>): TaskIssueLink[] {
  return links
    .filter(({ link }) => link.kind === 'issue')
    .map(({ link, bindingState }) => {
      const { githubIssueNodeId, providerState, syncedWith, movedTo } = link
      return {
        providerId: link.provider,
        url: link.url,
        identifier: link.identifier ?? '',
        projectName: link.projectName,
        title: link.title,
        state: link.state,
        ...(githubIssueNodeId && { githubIssueNodeId }),
        ...(providerState && { providerState }),
        ...(syncedWith && { syncedWith }),
        ...(movedTo && { movedTo }),
        bindingState,
      }
    })
}

const toPrLink = ({ link, scopeRepoId, bindingState }: TaskLinkBinding): TaskPrLink => ({
  providerId: link.provider,
  url: link.url,
  identifier: link.identifier,
  repoId: scopeRepoId,
  title: link.title,
  state: link.state,
  draft: link.draft,
  merged: link.merged,
  authoredByMe: link.authoredByMe,
  headBranch: link.headBranch,
  headSha: link.headSha,
  headIsFork: link.headIsFork,
  headRepo: link.headRepo,
  closedAt: link.closedAt,
  checks: link.checks,
  checksHeadSha: link.checksHeadSha,
  failedChecks: link.failedChecks,
  changesRequestedBy: link.changesRequestedBy,
  reviewsBy: link.reviewsBy,
  mergeQueue: link.mergeQueue,
  mergeability: link.mergeability,
  syncedAt: link.syncedAt,
  bindingState,
})

/**
 * Only three fields of the config are carried over, and `lastError` appears as `error`.
 */
const toPlannedPlace = ({ repoId, config, lastError }: PlannedPlace): PlannedPlaceSummary => ({
  repoId,
  ...(config.branchName && { branchName: config.branchName }),
  ...(config.baseBranch && { baseBranch: config.baseBranch }),
  ...(config.upstreamRemote && { upstreamRemote: config.upstreamRemote }),
  ...(lastError && { error: lastError }),
})

/**
 * Either the `merged` flag or the state is enough to count a pull request as finished, so the two
 * need not agree.
 */
const isLiveAndOpen = ({ bindingState, merged, state }: TaskPrLink) =>
  bindingState === 'live' && !merged && state !== 'closed' && state !== 'merged'

/** Whether a pull request has failing checks. Those from before the last push don't count. */
const hasFailingChecks = (pr: TaskPrLink) =>
  isLiveAndOpen(pr) && pr.checks === 'failure' && (pr.checksHeadSha ?? pr.headSha) === pr.headSha

/**
 * A 'changes-requested' notice applies only while a linked pull request with the same URL is live
 * and open and somebody still requests changes. Once `changesRequestedBy` is empty, the summary
 * omits the notice although the record still holds it.
 */
function noticeApplies(kind: string, linkUrl: string, prLinks: TaskPrLink[]): boolean {
  if (kind !== 'changes-requested') return true
  return prLinks.some((pr) => pr.url === linkUrl && isLiveAndOpen(pr) && pr.changesRequestedBy.length > 0)
}
