/** Direct writes to pull requests and issues: one request with the ids that the caller holds, and no read before it. */
import type { ProviderReviewState } from '#common/providers/provider-records.ts'
import type { TypedVariables } from '../host/read.ts'
import type { GitHubConnection } from './connection.ts'
import { mutate, nodeIdOf } from './mutate.ts'

export type Identified = { graphQLId?: string }
type OfPullRequest = { pullRequest: Identified }
type OfIssue = { issue: Identified }
type Reviewed = { pullRequest: Identified & { reviews: { reviewer: Identified; state: ProviderReviewState }[] | null } }

export const mergeStrategies = { MERGE_COMMIT: 'merge', REBASE: 'rebase', SQUASH: 'squash' } as const
export type MergeStrategy = keyof typeof mergeStrategies

async function changePullRequest(
  github: GitHubConnection,
  pullRequest: Identified,
  [operation, field, failure]: [string, string, string],
  input: () => TypedVariables = () => ({}),
): Promise<void> {
  const pullRequestId = ['ID!', nodeIdOf(pullRequest)] as const
  await mutate(github, { operation, field, input: { pullRequestId, ...input() }, changed: 'pullRequest', failure })
}

async function changeIssue(
  github: GitHubConnection,
  issue: Identified,
  [operation, field, failure]: [string, string, string],
  input: () => TypedVariables = () => ({}),
): Promise<void> {
  const id = { [field === 'updateIssue' ? 'id' : 'issueId']: ['ID!', nodeIdOf(issue)] as const }
  await mutate(github, { operation, field, input: { ...id, ...input() }, changed: 'issue', failure })
}

const idsOf = (nodes: readonly Identified[], what: string) =>
  ['[ID!]', nodes.map((node) => nodeIdOf(node, what))] as const

/** No milestone clears it. */
const milestoneOf = (milestone: Identified | null | undefined): TypedVariables => ({
  milestoneId: ['ID', milestone ? nodeIdOf(milestone, 'milestone') : null],
})

function reviewsOf({ pullRequest }: Reviewed) {
  if (!pullRequest.reviews) throw new Error('GitHub requires "reviews" for this function')
  return pullRequest.reviews
}

export const itemWrites = {
  closePullRequest: (github: GitHubConnection, { pullRequest }: OfPullRequest) =>
    changePullRequest(github, pullRequest, ['ClosePullRequest', 'closePullRequest', 'Could not close pull request']),

  mergePullRequest: (
    github: GitHubConnection,
    {
      pullRequest,
      mergeStrategy,
    }: { pullRequest: Identified & { headRef: { oid: string | null } | null }; mergeStrategy?: MergeStrategy },
  ) =>
    changePullRequest(
      github,
      pullRequest,
      ['MergePullRequest', 'mergePullRequest', 'Could not merge pull request'],
      () => {
        if (!pullRequest.headRef?.oid) throw new Error('GitHub requires "headRef.oid" for this function.')
        return {
          expectedHeadOid: ['GitObjectID!', pullRequest.headRef.oid],
          mergeMethod: ['PullRequestMergeMethod', mergeStrategy && mergeStrategies[mergeStrategy]?.toUpperCase()],
        }
      },
    ),

  setPullRequestMilestone: (
    github: GitHubConnection,
    { pullRequest, milestone }: OfPullRequest & { milestone?: Identified | null },
  ) =>
    changePullRequest(
      github,
      pullRequest,
      ['SetPullRequestMilestone', 'updatePullRequest', 'Could not set milestone of pull request'],
      () => milestoneOf(milestone),
    ),

  markPullRequestReadyForReview: (github: GitHubConnection, graphQLId: string) =>
    changePullRequest(github, { graphQLId }, [
      'MarkReadyToReview',
      'markPullRequestReadyForReview',
      'Could not mark pull request ready to review',
    ]),

  convertPullRequestToDraft: (github: GitHubConnection, graphQLId: string) =>
    changePullRequest(github, { graphQLId }, [
      'ConvertToDraft',
      'convertPullRequestToDraft',
      'Could not convert pull request to draft',
    ]),

  /** Replaces the requested reviewers. Whoever has reviewed already is not asked again. */
  setPullRequestReviewers(github: GitHubConnection, input: Reviewed & { reviewers: Identified[] }) {
    const given = reviewsOf(input).filter(({ state }) => state !== 'REVIEW_REQUESTED')
    return changePullRequest(
      github,
      input.pullRequest,
      ['SetPullRequestReviewers', 'requestReviews', 'Could not set pull request reviewers'],
      () => {
        const reviewed = new Set(given.map(({ reviewer }) => nodeIdOf(reviewer, 'reviewer')))
        return {
          userIds: idsOf(
            input.reviewers.filter(({ graphQLId = '' }) => !reviewed.has(graphQLId)),
            'reviewer',
          ),
        }
      },
    )
  },

  reRequestPullRequestReviews: (github: GitHubConnection, input: Reviewed & { reviewers: Identified[] }) =>
    changePullRequest(
      github,
      input.pullRequest,
      ['SetPullRequestReviewers', 'requestReviews', 'Could not re-request pull request reviews'],
      () => {
        const known = new Set(reviewsOf(input).map(({ reviewer }) => reviewer.graphQLId))
        const userIds = idsOf(input.reviewers, 'reviwer')
        if (!userIds[1].every((id) => known.has(id)))
          throw new Error('Can only re-request review from existing reviewer.')
        return { userIds, union: ['Boolean', true] }
      },
    ),

  setPullRequestAssignees: (
    github: GitHubConnection,
    { pullRequest, assignees }: OfPullRequest & { assignees: Identified[] },
  ) =>
    changePullRequest(
      github,
      pullRequest,
      ['SetPullRequestAssignees', 'updatePullRequest', 'Could not set pull request assignees'],
      () => ({
        assigneeIds: idsOf(assignees, 'assignee'),
      }),
    ),

  setPullRequestLabels: (github: GitHubConnection, { pullRequest, labels }: OfPullRequest & { labels: Identified[] }) =>
    changePullRequest(
      github,
      pullRequest,
      ['SetPullRequestLabels', 'updatePullRequest', 'Could not set pull request labels'],
      () => ({
        labelIds: idsOf(labels, 'label'),
      }),
    ),

  closeIssueWithReason: (
    github: GitHubConnection,
    { issue, reason }: OfIssue & { reason: 'COMPLETED' | 'NOT_PLANNED' },
  ) =>
    changeIssue(github, issue, ['CloseIssueWithReason', 'closeIssue', 'Could not close issue with reason'], () => ({
      stateReason: ['IssueClosedStateReason', reason],
    })),

  closeIssue: (github: GitHubConnection, { issue }: OfIssue) =>
    changeIssue(github, issue, ['SetIssueState', 'updateIssue', 'Could not close issue'], () => ({
      state: ['IssueState', 'CLOSED'],
    })),

  reOpenIssue: (github: GitHubConnection, { issue }: OfIssue) =>
    changeIssue(github, issue, ['ReOpenIssue', 'reopenIssue', 'Could not reopen issue']),

  setIssueLabels: (github: GitHubConnection, { issue, labels }: OfIssue & { labels: Identified[] }) =>
    changeIssue(github, issue, ['SetIssueLabels', 'updateIssue', 'Could not set issue labels'], () => ({
      labelIds: ['[ID!]', labels.map(({ graphQLId }) => graphQLId)],
    })),

  setIssueMilestone: (github: GitHubConnection, { issue, milestone }: OfIssue & { milestone?: Identified | null }) =>
    changeIssue(github, issue, ['SetIssueMilestone', 'updateIssue', 'Could not set milestone of issue'], () =>
      milestoneOf(milestone),
    ),

  setIssueAssignees: (github: GitHubConnection, { issue, assignees }: OfIssue & { assignees: Identified[] }) =>
    changeIssue(github, issue, ['SetIssueAssignees', 'updateIssue', 'Could not set issue assignees'], () => ({
      assigneeIds: idsOf(assignees, 'assignee'),
    })),
}
