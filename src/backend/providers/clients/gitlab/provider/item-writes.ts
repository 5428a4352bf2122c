/** Writes to merge requests and issues with GitLab's mutations. Each write is one request and answers nothing. */
import { ProviderGraphQLError } from '#backend/providers/clients/core/errors.ts'
import type { GitLabConnection } from './connection.ts'

/**
 * The part of a merge request or issue that GitLab needs to find it. The owner's login holds the
 * full namespace, nested groups included.
 */
export interface NumberedItem {
  number: number | string
  repository: { name: string; owner: { login: string | null } } | null
}

type OfPullRequest = { pullRequest: NumberedItem }
type OfIssue = { issue: NumberedItem }
type Identified = { graphQLId?: string }
type Person = { username: string | null }
/**
 * Input fields of a mutation by name, each with its GraphQL type and value. The name serves as
 * both the variable and the input field, so it must be spelled as in GitLab's schema.
 */
type Typed = Record<string, readonly [type: string, value: unknown]>

interface Payload {
  changed: { id: string } | null
  errors: string[]
}

/**
 * Refuses every falsy value, so an empty string counts as absent too. Writes use it while building
 * their input, which stops an incomplete change before a request is sent.
 */
export function need<Value>(value: Value | null | undefined, what: string): Value {
  if (!value) throw new Error(`GitLab requires ${what} for this function.`)
  return value
}

/**
 * Joins namespace and name: "acme/web" and "app" give "acme/web/app".
 */
export function fullPathOf(item: NumberedItem, what = '"repository"'): string {
  const { owner, name } = need(item.repository, what)
  return `${owner.login}/${name}`
}

/**
 * Builds and sends one mutation without judging the outcome; the caller gets the whole answer and
 * the payload of the field. Closing a merge request, for example, declares $projectPath: ID!,
 * $iid: String!, $state: MergeRequestNewState and passes all three under the same names in the
 * input.
 */
export async function sendMutation(
  gitlab: GitLabConnection,
  item: NumberedItem,
  operation: string,
  field: string,
  own: Typed = {},
) {
  // The number is turned into a string because the iid is declared as String!, while items may
  // carry it as a number.
  const input = Object.entries({
    projectPath: ['ID!', fullPathOf(item)],
    iid: ['String!', String(item.number)],
    ...own,
  })
  // The payload names the changed item by its kind. "mergeRequestUpdate" has the prefix, while
  // "updateIssue" and "issueSetAssignees" fall to "issue". The alias "changed" in the query then
  // gives both kinds one shape.
  const changed = field.startsWith('mergeRequest') ? 'mergeRequest' : 'issue'
  const answer = await gitlab.graphql<Record<string, Payload | null>>(
    `mutation ${operation}(${input.map(([name, [type]]) => `$${name}: ${type}`).join(', ')}) {
      ${field}(input: { ${input.map(([name]) => `${name}: $${name}`).join(', ')} }) { changed: ${changed} { id } errors }
    }`,
    Object.fromEntries(input.map(([name, [, value]]) => [name, value])),
  )
  return { answer, payload: answer.data?.[field] }
}

/**
 * Runs a mutation. GitLab answers a refused change with the unchanged item and the reasons in `errors`, which makes
 * this fail.
 */
async function mutate(
  gitlab: GitLabConnection,
  item: NumberedItem,
  [operation, field, failure]: [string, string, string],
  input: Typed,
) {
  const { answer, payload } = await sendMutation(gitlab, item, operation, field, input)
  // All three conditions are needed: a refused change still carries the item's id, and an absent
  // payload has no errors of its own. On failure the reasons from both levels are passed on
  // together.
  if (payload?.changed?.id && payload.errors.length === 0 && !answer.errors?.length) return
  throw new ProviderGraphQLError(failure, [
    ...(answer.errors ?? []),
    ...(payload?.errors ?? []).map((message) => ({ message })),
  ])
}

/**
 * Yields the type and value pair for a mutation input. One person without a username fails the
 * whole write, instead of being dropped from the list.
 */
const usernamesOf = (people: readonly Person[], role: string) =>
  ['[String!]!', people.map(({ username }) => need(username, `${role} "username"`))] as const

export const itemWrites = {
  closePullRequest: (gitlab: GitLabConnection, { pullRequest }: OfPullRequest) =>
    mutate(gitlab, pullRequest, ['ClosePullRequest', 'mergeRequestUpdate', 'Could not close pull request'], {
      state: ['MergeRequestNewState', 'CLOSED'],
    }),

  /** Merges a merge request. The head that was shown is sent along, so that GitLab merges no other one. */
  mergePullRequest: (
    gitlab: GitLabConnection,
    {
      pullRequest,
      mergeStrategy,
    }: { pullRequest: NumberedItem & { headRef: { oid: string | null } | null }; mergeStrategy?: string },
  ) =>
    mutate(gitlab, pullRequest, ['MergePullRequest', 'mergeRequestAccept', 'Could not merge pull request'], {
      sha: ['String!', need(pullRequest.headRef?.oid, '"headRef.oid"')],
      squash: ['Boolean', mergeStrategy === 'SQUASH'],
    }),

  // No milestone sends null, which removes the present one. A milestone that is given but lacks
  // its id is an error, so it cannot clear the field by accident.
  setPullRequestMilestone(
    gitlab: GitLabConnection,
    { pullRequest, milestone }: { pullRequest: NumberedItem & Identified; milestone?: Identified | null },
  ) {
    // Only checked, not sent: the mutation finds the merge request by path and number.
    need(pullRequest.graphQLId, '"graphQLId"')
    return mutate(
      gitlab,
      pullRequest,
      ['SetPullRequestMilestone', 'mergeRequestSetMilestone', 'Could not set milestone of pull request'],
      {
        milestoneId: ['MilestoneID', milestone ? need(milestone.graphQLId, 'milestone "graphQLId"') : null],
      },
    )
  },

  setPullRequestAsDraft: (gitlab: GitLabConnection, { pullRequest, isDraft }: OfPullRequest & { isDraft: boolean }) =>
    mutate(
      gitlab,
      pullRequest,
      ['MergeRequestSetDraft', 'mergeRequestSetDraft', 'Could not set pull request as draft'],
      {
        draft: ['Boolean!', isDraft],
      },
    ),

  // The list replaces the present reviewers, since GitLab does that when no operation mode is
  // sent. Callers must therefore pass everyone who should remain, and an empty list removes all.
  setPullRequestReviewers: (
    gitlab: GitLabConnection,
    { pullRequest, reviewers }: OfPullRequest & { reviewers: Person[] },
  ) =>
    mutate(
      gitlab,
      pullRequest,
      ['MergeRequestSetReviewers', 'mergeRequestSetReviewers', 'Could not set pull request reviewers'],
      {
        reviewerUsernames: usernamesOf(reviewers, 'reviewer'),
      },
    ),

  // Names the reviewer by global id, where setting reviewers goes by username.
  reRequestPullRequestReview: (
    gitlab: GitLabConnection,
    { pullRequest, reviewer }: OfPullRequest & { reviewer: Identified },
  ) =>
    mutate(
      gitlab,
      pullRequest,
      ['MergeRequestReviewerRereview', 'mergeRequestReviewerRereview', 'Could not set pull request reviewers'],
      {
        userId: ['UserID!', need(reviewer.graphQLId, 'reviwer "graphQLId"')],
      },
    ),

  // Replaces the assignees in the same way as the reviewers above.
  setPullRequestAssignees: (
    gitlab: GitLabConnection,
    { pullRequest, assignees }: OfPullRequest & { assignees: Person[] },
  ) =>
    mutate(
      gitlab,
      pullRequest,
      ['MergeRequestSetAssignees', 'mergeRequestSetAssignees', 'Could not set pull request assignees'],
      {
        assigneeUsernames: usernamesOf(assignees, 'assignee'),
      },
    ),

  setPullRequestLabels(gitlab: GitLabConnection, { pullRequest, labels }: OfPullRequest & { labels: Identified[] }) {
    // Checked for all labels first, since the list replaces the present labels and a skipped one
    // would be taken off. An empty list passes and clears them.
    if (labels.some(({ graphQLId }) => !graphQLId))
      throw new Error('GitLab requires "graphQLId" for labels in this function.')
    return mutate(
      gitlab,
      pullRequest,
      ['SetPullRequestLabels', 'mergeRequestSetLabels', 'Could not set pull request labels'],
      {
        labelIds: ['[LabelID!]!', labels.map(({ graphQLId }) => graphQLId)],
      },
    )
  },

  // An issue is changed by an event, not by its target state: OPEN becomes REOPEN and CLOSED
  // becomes CLOSE.
  setIssueState: (gitlab: GitLabConnection, { issue, state }: OfIssue & { state: 'OPEN' | 'CLOSED' }) =>
    mutate(gitlab, issue, ['SetIssueState', 'updateIssue', 'Could not set issue status'], {
      stateEvent: ['IssueStateEvent', state === 'OPEN' ? 'REOPEN' : 'CLOSE'],
    }),

  setIssueLabels(gitlab: GitLabConnection, { issue, labels }: OfIssue & { labels: Identified[] }) {
    // The path is not used here. The call lets a missing repository fail with this wording, before
    // the labels are checked and before the shared code reports it in its own words.
    fullPathOf(issue, 'a "repository"')
    return mutate(gitlab, issue, ['SetIssueLabels', 'updateIssue', 'Could not set issue labels'], {
      labelIds: ['[ID!]', labels.map(({ graphQLId }) => need(graphQLId, 'label "graphQLId"'))],
    })
  },

  // Takes the milestone's id, not the graphQLId that the merge request version needs. Without a
  // milestone null is sent, which clears it.
  setIssueMilestone: (
    gitlab: GitLabConnection,
    { issue, milestone }: OfIssue & { milestone?: { id: string } | null },
  ) =>
    mutate(gitlab, issue, ['SetIssueMilestone', 'updateIssue', 'Could not set milestone of issue'], {
      milestoneId: ['ID', milestone?.id ?? null],
    }),

  // Assignees have a mutation of their own that accepts usernames, so this does not go through
  // updateIssue like the other issue writes.
  setIssueAssignees: (gitlab: GitLabConnection, { issue, assignees }: OfIssue & { assignees: Person[] }) =>
    mutate(gitlab, issue, ['SetIssueAssignees', 'issueSetAssignees', 'Could not set issue assignees'], {
      assigneeUsernames: usernamesOf(assignees, 'assignee'),
    }),
}
