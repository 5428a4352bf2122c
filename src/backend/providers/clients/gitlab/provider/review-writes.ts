/*
 * Writes reviews to merge requests: comments, resolved threads, approvals and requests for
 * changes. The calls use REST, except that a request for changes first tries a GraphQL mutation.
 * Approving and requesting changes can take several requests that don't form a transaction, so a
 * later failure leaves the earlier steps in place. Required text is therefore checked before the
 * first request.
 */
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { ProviderGraphQLError } from '#backend/providers/clients/core/errors.ts'
import { graphQLErrorText } from '#backend/providers/clients/core/graphql.ts'
import { lacksField } from '../known-fields.ts'
import { projectAddress, type GitLabConnection } from './connection.ts'
import { fullPathOf, sendMutation, type NumberedItem } from './item-writes.ts'

/**
 * The comment is optional in the type because an approval can do without one; the other operations
 * check for it at run time.
 */
interface Commented {
  pullRequest: NumberedItem
  comment?: string
}

const addressOf = (pullRequest: NumberedItem) =>
  path`/projects/${fullPathOf(pullRequest)}/merge_requests/${pullRequest.number}`

async function addCommentToPullRequest(gitlab: GitLabConnection, { pullRequest, comment }: Commented): Promise<void> {
  // Refuses blank text too, but what is sent is the original, untrimmed text.
  if (!comment?.trim()) throw new Error('GitLab requires a comment when adding a comment to a pull request.')
  const { body } = await gitlab.rest<{ id?: number } | null>(`${addressOf(pullRequest)}/notes`, {
    method: 'POST',
    json: { body: comment },
  })
  // An answer without the id of the new note counts as a failure, even if the request itself went
  // through.
  if (!body?.id) throw new Error('Could not add comment to pull request')
}

/** Requests changes with GitLab's mutation for that. False when the installation doesn't know it. */
async function tryRequestChangesMutation(gitlab: GitLabConnection, pullRequest: NumberedItem): Promise<boolean> {
  // One constant both names the mutation's field and detects its absence, so the two can't drift
  // apart.
  const field = 'mergeRequestRequestChanges'
  const { answer, payload } = await sendMutation(gitlab, pullRequest, 'MergeRequestRequestChanges', field)
  // Must come before the errors are read: an unknown field is itself reported as a GraphQL error
  // and would throw instead of leading to the fallback.
  if (lacksField(answer, field)) return false
  const failure = 'Could not request pull request changes'
  // Errors of the whole answer come before those in the payload. `||` also skips an empty text,
  // and an empty list of payload errors joins to one, which the next check lets pass.
  const reasons = graphQLErrorText(answer.errors) || payload?.errors.join(', ')
  if (reasons) throw new ProviderGraphQLError(`${failure}: ${reasons}`, answer.errors)
  if (!payload?.changed?.id) throw new Error(failure)
  return true
}

export const reviewWrites = {
  addCommentToPullRequest,

  async editNote(
    gitlab: GitLabConnection,
    input: { repo: RepositoryInput; pullRequestNumber: number; commentId: string; body: string },
  ): Promise<void> {
    if (!input.body.trim()) throw new Error('GitLab requires a body when editing a comment.')
    const address =
      projectAddress(input.repo) + path`/merge_requests/${input.pullRequestNumber}/notes/${input.commentId}`
    const { body } = await gitlab.rest<{ id?: number } | null>(address, { method: 'PUT', json: { body: input.body } })
    if (!body?.id) throw new Error('Could not edit comment')
  },

  async setReviewThreadResolved(
    gitlab: GitLabConnection,
    {
      repo,
      pullRequestNumber,
      threadId,
      resolved,
    }: { repo?: RepositoryInput; pullRequestNumber?: number; threadId?: string; resolved: boolean },
  ): Promise<void> {
    // A number of 0 counts as missing as well.
    if (!repo || !pullRequestNumber) {
      throw new Error('GitLab requires input.repo and input.pullRequestNumber to locate the discussion to (un)resolve.')
    }
    if (!threadId) throw new Error('GitLab requires input.threadId to (un)resolve a discussion.')
    const address = projectAddress(repo) + path`/merge_requests/${pullRequestNumber}/discussions/${threadId}`
    // One call serves both directions; `resolved` travels in the query, not in a body.
    await gitlab.rest(address, { method: 'PUT', query: { resolved } })
  },

  async approvePullRequest(gitlab: GitLabConnection, input: Commented): Promise<void> {
    // The approval comes first, so it stands even if adding the comment fails. A blank comment is
    // skipped.
    await gitlab.rest(`${addressOf(input.pullRequest)}/approve`, { method: 'POST' })
    if (input.comment?.trim()) await addCommentToPullRequest(gitlab, input)
  },

  /** Requests changes. Where an installation can't record that, at least the person's approval is withdrawn. */
  async requestPullRequestChanges(gitlab: GitLabConnection, input: Commented): Promise<void> {
    // `addCommentToPullRequest` checks this again, but only after changes have been requested or
    // an approval withdrawn.
    if (!input.comment?.trim()) throw new Error('GitLab requires a comment when requesting changes on a pull request.')
    if (!(await tryRequestChangesMutation(gitlab, input.pullRequest))) {
      const address = addressOf(input.pullRequest)
      // The approval is looked up first, so that `unapprove` is sent only when there is one to
      // withdraw.
      const { body } = await gitlab.rest<{ user_has_approved?: boolean }>(`${address}/approvals`)
      if (body.user_has_approved) await gitlab.rest(`${address}/unapprove`, { method: 'POST' })
    }
    await addCommentToPullRequest(gitlab, input)
  },
}
