/*
 * Turns pull request models from a provider read into provider rows. Each model goes through
 * toPullRequestRow, which gives up on one without an id, a url or a finite number, and
 * normalizeAll counts those as dropped. The viewer is settled for each model first, because
 * authorship, review requests and the reviewer list depend on it. For reviewers, checks and the
 * merge queue, undefined means that the read did not tell, which is kept apart from known answers
 * such as an empty list or 'none'.
 */
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { ItemAccount } from '#common/providers/models/item-parts.ts'
import type { PullRequest, PullRequestRef, PullRequestReviewer } from '#common/providers/models/pull-request.ts'
import { isProjectScopedProvider, isSelfHostedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import { joinOwnerAndProject, parseSelfHostedRemote } from '#common/providers/remotes/link-repos.ts'
import type {
  MergeQueueRemovalReason,
  MergeQueueStatus,
  ProviderPullRequestRow,
  PullRequestReview,
} from '#common/providers/rows.ts'
import { captureOf, isoOf, normalizeAll, type NormalizedRows } from './model-fields.ts'
import { isViewer, toAssignees, toPerson, viewerOf } from './people.ts'

const reviewStates = {
  APPROVED: 'approved',
  CHANGES_REQUESTED: 'changes_requested',
  COMMENTED: 'commented',
  DISMISSED: 'dismissed',
  PENDING: 'pending',
  REVIEW_REQUESTED: 'requested',
} as const

const decisions = {
  APPROVED: 'approved',
  CHANGES_REQUESTED: 'changes_requested',
  REVIEW_REQUIRED: 'review_required',
} as const

const mergeabilities = {
  MERGEABLE: 'mergeable',
  CONFLICTS: 'conflicts',
  FAILING_CHECKS: 'failing-checks',
  BLOCKED_BY_POLICY: 'blocked-by-policy',
  BEHIND: 'behind',
  UNKNOWN: 'unknown',
} as const

const checkWords = { success: 'success', pending: 'pending', failed: 'failure' } as const

/**
 * A cancelled run and one that waits for action count as failed too. The element type admits
 * undefined so that a run without a conclusion can be looked up; it is not in the set and so does
 * not count.
 */
const failingConclusions = new Set<string | undefined>([
  'failure',
  'timed-out',
  'startup-failure',
  'cancelled',
  'action-required',
])

/**
 * The first matching pattern wins, so the order decides mixed texts: "checks timed out" gives
 * 'timed-out', not 'checks-failed'. The last pattern is anchored, so "already merged" matches but
 * a longer sentence that mentions a merge does not.
 */
const removalReasons: [RegExp, MergeQueueRemovalReason][] = [
  [/conflict/i, 'conflict'],
  [/time/i, 'timed-out'],
  [/check|\bci\b|ci_|fail/i, 'checks-failed'],
  [/manual|dequeue/i, 'manual'],
  [/^(?:already.)?merged?$/i, 'merged'],
]

export const toPullRequestRows = (
  models: readonly PullRequest[],
  providerId: ProviderId,
  viewer?: ItemAccount,
): NormalizedRows<ProviderPullRequestRow> =>
  normalizeAll(models, (model) => toPullRequestRow(model, providerId, viewerOf(model, viewer)))

function toPullRequestRow(
  model: PullRequest,
  providerId: ProviderId,
  viewer: ItemAccount | undefined,
): ProviderPullRequestRow | undefined {
  const [id, url] = [(model.nodeId || model.id)?.trim(), model.url?.trim()]
  // Without a number the id has to serve: '7' gives 7, while 'abc' gives NaN and the row is
  // dropped below.
  const number = model.number ?? Number(model.id)
  if (!id || !url || !Number.isFinite(number)) return undefined
  const { base, head, isCrossRepository = false } = model.refs ?? {}
  const { owner, name } = repositoryOf(model, providerId)
  const headRepo = head && toHeadRepository(head, isCrossRepository)
  // An empty result becomes undefined, so the row doesn't tell "no such reviews" from "reviews not
  // read".
  const commitsOf = (state: PullRequestReviewer['state']) => {
    const commits = model.latestReviews?.flatMap((review) => (review.state === state && review.commitOid) || [])
    return commits?.length ? commits : undefined
  }
  // Stays undefined when the check runs were not read, and is an empty list when they were and
  // none failed.
  const failedChecks = model.checkRuns
    ?.filter(({ conclusion }) => failingConclusions.has(conclusion))
    .map((run) =>
      withoutUndefined({ id: run.id, name: run.name, url: run.url, required: run.required, hasLog: run.hasLog }),
    )
  // The host's rollup wins over the runs. Without one, only an empty and complete list of runs
  // gives 'none'; otherwise checks is left out, even if failedChecks has entries.
  const rollup = model.statusCheckRollupState
  // Checks that could not be read are unknown.
  const hasNoChecks = model.checkRuns?.length === 0 && !model.checkRunsTruncated

  // Required texts fall back to an empty string and optional ones to undefined. Without a viewer,
  // reviewRequestedFromMe stays undefined rather than false, and so does authoredByMe unless the
  // model itself tells.
  const pullRequest = withoutUndefined({
    ...captureOf(model),
    id,
    number,
    url,
    title: model.title,
    description: model.body ?? '',
    state: model.state === 'opened' ? 'open' : model.state,
    repoName: name,
    timestampCreatedAt: isoOf(model.createdDate) ?? '',
    merged: model.state === 'merged',
    draft: model.isDraft ?? false,
    repositoryId: model.repository.id,
    repoOwner: owner || undefined,
    repoHost: model.provider.domain || undefined,
    headBranch: head?.branch || undefined,
    baseBranch: base?.branch || undefined,
    baseRepoCloneHttps: base?.cloneHttps,
    baseRepoCloneSsh: base?.cloneSsh,
    author: toPerson(model.author),
    authoredByMe: model.authoredByMe ?? (viewer && isViewer(model.author, viewer)),
    assignees: model.assignees && toAssignees(model.assignees),
    headRepo,
    headRepoUnknown: headRepo ? undefined : (true as const),
    milestone: model.milestone,
    reviewers: toReviewers(model, viewer),
    reviewDecision: model.reviewDecision && decisions[model.reviewDecision],
    reviewRequestedFromMe:
      viewer && model.reviewRequests?.some(({ reviewer, isMyGroup }) => isMyGroup || isViewer(reviewer, viewer)),
    changesRequestedCommitOids: commitsOf('CHANGES_REQUESTED'),
    commentOnlyReviewCommitOids: commitsOf('COMMENTED'),
    mergeQueue: toMergeQueue(model),
    headSha: head?.sha || undefined,
    closedAt: isoOf(model.closedDate ?? model.mergedDate),
    updatedAt: isoOf(model.updatedDate),
    checks: rollup ? checkWords[rollup] : hasNoChecks ? ('none' as const) : undefined,
    failedChecks,
    mergeability: model.mergeableState && mergeabilities[model.mergeableState],
  })
  return { providerId, pullRequest }
}

/**
 * The repository of a pull request. A server may call it by another name than its clone address, and remotes are
 * matched by the address.
 */
function repositoryOf(
  { repository, project, refs }: PullRequest,
  providerId: ProviderId,
): { owner: string; name: string } {
  const { owner, repo: name } = repository
  // The clone addresses come first because they are what remotes are matched by; the repository's
  // own url is the last resort.
  const url = refs?.base.cloneHttps ?? refs?.base.cloneSsh ?? refs?.base.url ?? repository.url
  const parsed = isSelfHostedProvider(providerId) ? parseSelfHostedRemote({ url }, providerId) : undefined
  const isSame = (a: string, b: string) => a.toLowerCase() === b.toLowerCase()
  // The name from the address is taken only if its owner is the same, ignoring case. Otherwise the
  // address may belong to another repository, and the reported name stays.
  if (!isProjectScopedProvider(providerId))
    return { owner, name: parsed && isSame(parsed.owner, owner) ? parsed.repo : name }
  // Here the address only supplies the project, so owner and name must both agree before it is
  // used.
  if (parsed && isSame(parsed.repo, name) && isSame(parsed.owner, owner)) {
    return { owner: joinOwnerAndProject(parsed.owner, parsed.project), name }
  }
  // An owner with a slash is kept as it is, so that a project is not joined to it a second time.
  return { owner: owner.includes('/') ? owner : joinOwnerAndProject(owner, project?.name), name }
}

const toHeadRepository = ({ owner, repo, cloneHttps, cloneSsh, isFork }: PullRequestRef, isCrossRepository: boolean) =>
  // A repository that is a fork itself has branches of its own; only another repository's head counts as a fork's.
  owner
    ? withoutUndefined({ owner, name: repo, cloneHttps, cloneSsh, isFork: isCrossRepository && isFork !== false })
    : undefined

function toReviewers(
  { reviewRequests, latestReviews }: PullRequest,
  viewer: ItemAccount | undefined,
): PullRequestReview[] | undefined {
  // Undefined means that neither list was read. If one was read and is empty, the result is an
  // empty list.
  if (!reviewRequests && !latestReviews) return undefined
  const reviewers = new Map<string, PullRequestReview>()
  // Leaves out people without a name and the viewer, whose own request is told by
  // reviewRequestedFromMe. A request is added without a second argument, so it carries no commit,
  // review id or time.
  const add = ({ reviewer, state }: PullRequestReviewer, review: Partial<PullRequestReviewer> = {}) => {
    const person = toPerson(reviewer)
    if (!person || isViewer(reviewer, viewer)) return
    reviewers.set(reviewer.id || person.username, {
      ...person,
      state: reviewStates[state],
      ...withoutUndefined({
        commitOid: review.commitOid,
        reviewId: review.reviewId,
        submittedAt: review.submittedAt,
      }),
    })
  }
  // Requests go in before reviews. Setting a key again replaces the value but keeps its place in
  // the Map, so a person who was asked and then approved shows as 'approved' where the request
  // stood.
  for (const request of reviewRequests ?? []) add(request)
  for (const review of latestReviews ?? []) add(review, review)
  return [...reviewers.values()]
}

/**
 * The state in the merge queue. Undefined when the read did not include that, so that the pull request doesn't seem to
 * have left the queue.
 */
function toMergeQueue({
  mergeQueue,
  mergeQueueRemoval,
  mergeQueueRequired,
}: PullRequest): MergeQueueStatus | undefined {
  // Being in the queue now outranks an earlier removal.
  if (mergeQueue) {
    return {
      status: 'queued',
      ...withoutUndefined({ position: mergeQueue.position, enqueuedAt: isoOf(mergeQueue.enqueuedAt) }),
    }
  }
  // Any known value of mergeQueueRequired, even false, shows that the queue was read, so 'none'
  // can be stated.
  if (!mergeQueueRemoval) return mergeQueueRequired === undefined ? undefined : { status: 'none' }
  // A removal without a reason matches no pattern and becomes 'other'.
  const reason = removalReasons.find(([pattern]) => pattern.test(mergeQueueRemoval.reason ?? ''))?.[1] ?? 'other'
  return { status: 'removed', reason, ...withoutUndefined({ removedAt: isoOf(mergeQueueRemoval.removedAt) }) }
}
