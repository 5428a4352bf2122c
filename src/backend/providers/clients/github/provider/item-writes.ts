/** Writes to pull requests and issues directly: one request with the ids that the caller has, and no read before it. */
import type { ProviderReviewState } from '#common/providers/provider-records.ts'
import type { TypedVariables } from '../host/read.ts'
import type { GitHubConnection } from './connection.ts'
import { mutate, nodeIdOf } from './mutate.ts'

/**
 * The id is optional because a caller's record may lack it. `nodeIdOf` then refuses, before a
 * request is sent.
 */
export type Identified = { graphQLId?: string }
type OfPullRequest = { pullRequest: Identified }
type OfIssue = { issue: Identified }
type Reviewed = { pullRequest: Identified & { reviews: { reviewer: Identified; state: ProviderReviewState }[] | null } }

/**
 * The keys are what callers pass, and the values in upper case are what the mutation receives:
 * MERGE_COMMIT gives `merge`, which is sent as MERGE.
 */
export const mergeStrategies = { MERGE_COMMIT: 'merge', REBASE: 'rebase', SQUASH: 'squash' } as const
export type MergeStrategy = keyof typeof mergeStrategies

/**
 * Makes a method that changes a pull request. `inputOf` answers the members of the mutation's input, apart from the id.
 */
const changePullRequest =
  <Given extends OfPullRequest = OfPullRequest>(
    [operation, field, failure]: [string, string, string],
    inputOf: (given: Given) => TypedVariables = () => ({}),
  ) =>
  async (github: GitHubConnection, given: Given): Promise<void> => {
    const pullRequestId = ['ID!', nodeIdOf(given.pullRequest)] as const
    // The keys become the names of both the input members and the variables, so they must match
    // GitHub's schema exactly. A check that throws in `inputOf` rejects the promise while nothing
    // has been sent yet.
    const input = { pullRequestId, ...inputOf(given) }
    await mutate(github, { operation, field, input, changed: 'pullRequest', failure })
  }

/**
 * The counterpart of `changePullRequest` for issues. For `closeIssue`, `mutate` writes
 * `updateIssue(input: { id: $id, state: $state }) { issue { id } }`, and the id in the answer
 * proves that the change was made.
 */
const changeIssue =
  <Given extends OfIssue = OfIssue>(
    [operation, field, failure]: [string, string, string],
    inputOf: (given: Given) => TypedVariables = () => ({}),
  ) =>
  async (github: GitHubConnection, given: Given): Promise<void> => {
    // GitHub names the issue `id` in the input of `updateIssue`, but `issueId` in `closeIssue` and
    // `reopenIssue`. Another mutation used here needs a look at which of the two it takes.
    const id = { [field === 'updateIssue' ? 'id' : 'issueId']: ['ID!', nodeIdOf(given.issue)] as const }
    await mutate(github, { operation, field, input: { ...id, ...inputOf(given) }, changed: 'issue', failure })
  }

/**
 * One entry without an id refuses the whole list, so a change is never sent for only some of the
 * entries. An empty list stays an empty list. `what` names the kind of entry in the error.
 */
const idsOf = (nodes: readonly Identified[], what: string) =>
  ['[ID!]', nodes.map((node) => nodeIdOf(node, what))] as const

type Marked = { milestone?: Identified | null }
/** The milestone to set. Without one, the present milestone is removed. */
const milestoneOf = ({ milestone }: Marked): TypedVariables => ({
  milestoneId: ['ID', milestone ? nodeIdOf(milestone, 'milestone') : null],
})

/**
 * Null means that the reviews were not read, which differs from an empty list. Going on with null
 * would treat everyone as not having reviewed yet.
 */
function reviewsOf({ pullRequest }: Reviewed) {
  if (!pullRequest.reviews) throw new Error('GitHub requires "reviews" for this function')
  return pullRequest.reviews
}

type Mergeable = { pullRequest: Identified & { headRef: { oid: string | null } | null }; mergeStrategy?: MergeStrategy }

/**
 * This and `convertToDraft` stand apart from `itemWrites` because the public methods take a bare
 * id, which they first wrap in the record that `changePullRequest` expects.
 */
const markReady = changePullRequest([
  'MarkReadyToReview',
  'markPullRequestReadyForReview',
  'Could not mark pull request ready to review',
])
const convertToDraft = changePullRequest([
  'ConvertToDraft',
  'convertPullRequestToDraft',
  'Could not convert pull request to draft',
])

/**
 * The three strings are the operation's label, the mutation that is run, and the message if no
 * changed node comes back. Several entries run the same mutation under different labels, so the
 * second string decides what happens.
 */
export const itemWrites = {
  closePullRequest: changePullRequest(['ClosePullRequest', 'closePullRequest', 'Could not close pull request']),

  mergePullRequest: changePullRequest<Mergeable>(
    ['MergePullRequest', 'mergePullRequest', 'Could not merge pull request'],
    ({ pullRequest: { headRef }, mergeStrategy }) => {
      // The merge is tied to the head commit that the caller knows. GitHub refuses it if the
      // branch has moved since, so commits that nobody looked at are not merged along; without the
      // oid that protection would be lost.
      if (!headRef?.oid) throw new Error('GitHub requires "headRef.oid" for this function.')
      const mergeMethod = mergeStrategy && mergeStrategies[mergeStrategy]?.toUpperCase()
      return { expectedHeadOid: ['GitObjectID!', headRef.oid], mergeMethod: ['PullRequestMergeMethod', mergeMethod] }
    },
  ),

  setPullRequestMilestone: changePullRequest<OfPullRequest & Marked>(
    ['SetPullRequestMilestone', 'updatePullRequest', 'Could not set milestone of pull request'],
    milestoneOf,
  ),

  markPullRequestReadyForReview: (github: GitHubConnection, graphQLId: string) =>
    markReady(github, { pullRequest: { graphQLId } }),

  convertPullRequestToDraft: (github: GitHubConnection, graphQLId: string) =>
    convertToDraft(github, { pullRequest: { graphQLId } }),

  /** Replaces the requested reviewers. People who have reviewed already are not asked again. */
  setPullRequestReviewers: changePullRequest<Reviewed & { reviewers: Identified[] }>(
    ['SetPullRequestReviewers', 'requestReviews', 'Could not set pull request reviewers'],
    ({ reviewers, ...given }) => {
      // An open request is not a review. Given A as APPROVED, B as REVIEW_REQUESTED and the wanted
      // reviewers A, B and C, only A counts as reviewed, and B and C are sent. B must be in the
      // list, because the list replaces the present requests and leaving B out would withdraw that
      // one.
      const reviews = reviewsOf(given).filter(({ state }) => state !== 'REVIEW_REQUESTED')
      const reviewed = new Set(reviews.map(({ reviewer }) => nodeIdOf(reviewer, 'reviewer')))
      const asked = reviewers.filter(({ graphQLId = '' }) => !reviewed.has(graphQLId))
      return { userIds: idsOf(asked, 'reviewer') }
    },
  ),

  reRequestPullRequestReviews: changePullRequest<Reviewed & { reviewers: Identified[] }>(
    ['SetPullRequestReviewers', 'requestReviews', 'Could not re-request pull request reviews'],
    ({ reviewers, ...given }) => {
      // Unlike in `setPullRequestReviewers`, the state doesn't matter: an open request makes a
      // person known just as a given review does.
      const known = new Set(reviewsOf(given).map(({ reviewer }) => reviewer.graphQLId))
      const userIds = idsOf(reviewers, 'reviwer')
      // One unknown person refuses the whole call. `idsOf` has run before, so every id compared
      // here is present.
      if (!userIds[1].every((id) => known.has(id)))
        throw new Error('Can only re-request review from existing reviewer.')
      // With `union` the people are added to the present requests. Without it this mutation would
      // replace them and drop everybody who isn't named here.
      return { userIds, union: ['Boolean', true] }
    },
  ),

  setPullRequestAssignees: changePullRequest<OfPullRequest & { assignees: Identified[] }>(
    ['SetPullRequestAssignees', 'updatePullRequest', 'Could not set pull request assignees'],
    ({ assignees }) => ({ assigneeIds: idsOf(assignees, 'assignee') }),
  ),

  setPullRequestLabels: changePullRequest<OfPullRequest & { labels: Identified[] }>(
    ['SetPullRequestLabels', 'updatePullRequest', 'Could not set pull request labels'],
    ({ labels }) => ({ labelIds: idsOf(labels, 'label') }),
  ),

  closeIssueWithReason: changeIssue<OfIssue & { reason: 'COMPLETED' | 'NOT_PLANNED' }>(
    ['CloseIssueWithReason', 'closeIssue', 'Could not close issue with reason'],
    ({ reason }) => ({ stateReason: ['IssueClosedStateReason', reason] }),
  ),

  closeIssue: changeIssue(['SetIssueState', 'updateIssue', 'Could not close issue'], () => ({
    state: ['IssueState', 'CLOSED'],
  })),

  reOpenIssue: changeIssue(['ReOpenIssue', 'reopenIssue', 'Could not reopen issue']),

  setIssueLabels: changeIssue<OfIssue & { labels: Identified[] }>(
    ['SetIssueLabels', 'updateIssue', 'Could not set issue labels'],
    ({ labels }) => ({ labelIds: ['[ID!]', labels.map(({ graphQLId }) => graphQLId)] }),
  ),

  setIssueMilestone: changeIssue<OfIssue & Marked>(
    ['SetIssueMilestone', 'updateIssue', 'Could not set milestone of issue'],
    milestoneOf,
  ),

  setIssueAssignees: changeIssue<OfIssue & { assignees: Identified[] }>(
    ['SetIssueAssignees', 'updateIssue', 'Could not set issue assignees'],
    ({ assignees }) => ({ assigneeIds: idsOf(assignees, 'assignee') }),
  ),
}
