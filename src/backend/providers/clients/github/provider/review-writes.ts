/*
 * Writes to pull requests: reviews with a verdict, plain and inline comments, replies, and edits
 * of comments. Each write ends in `mutate`, which gets the GraphQL field, the typed input, the
 * path of what changed and the message for a failure. Required texts are checked while the input
 * is being built, so a missing one throws before a request is made. The three verdict methods only
 * add their event and share `reviewPullRequest`; an inline comment becomes either a reply or a new
 * thread, depending on whether a thread id is given.
 */
import { isPositiveInteger } from '#backend/providers/clients/core/paging.ts'
import type { GitHubConnection } from './connection.ts'
import type { Identified } from './item-writes.ts'
import { mutate, nodeIdOf, requireText } from './mutate.ts'

/**
 * The comment is optional in the type because an approval may go without one. The other uses
 * refuse a missing comment at run time.
 */
interface Commented {
  pullRequest: Identified
  comment?: string
}

/**
 * Both fields are optional here, yet both edit methods demand them through `requireText`. The id
 * is checked first, so its message wins if both are missing.
 */
interface CommentEdit {
  commentId?: string
  body?: string
}

/**
 * The keys are sent to GitHub as the review event, so they must be spelt as its enum values. A
 * `refusal` makes the comment mandatory and is the message for a missing one.
 */
const reviews = {
  APPROVE: { operation: 'ApprovePullRequest', failure: 'Could not approve pull request', refusal: undefined },
  REQUEST_CHANGES: {
    operation: 'RequestPullRequestChanges',
    failure: 'Could not request pull request changes',
    refusal: 'GitHub requires a comment when requesting changes.',
  },
  COMMENT: {
    operation: 'CommentOnPullRequest',
    failure: 'Could not comment on pull request',
    refusal: 'GitHub requires a comment when commenting on a pull request.',
  },
}

/** Reviews a pull request with a verdict. An unknown event does nothing. */
async function reviewPullRequest(
  github: GitHubConnection,
  { pullRequest, comment, event }: Commented & { event: string },
) {
  // Looks at own keys only, so an inherited name such as `toString` does not count as an event.
  if (!Object.hasOwn(reviews, event)) return
  // Takes `refusal` out, so that only `operation` and `failure` are spread into the mutation.
  const { refusal, ...mutation } = reviews[event as keyof typeof reviews]
  const pullRequestId = nodeIdOf(pullRequest)
  // An approval without a comment sends null as its body; the same call with `REQUEST_CHANGES`
  // throws.
  const body = refusal ? requireText(comment, refusal) : (comment ?? null)
  await mutate(github, {
    ...mutation,
    field: 'addPullRequestReview',
    input: { pullRequestId: ['ID!', pullRequestId], event: ['PullRequestReviewEvent!', event], body: ['String', body] },
    changed: 'pullRequestReview',
  })
}

/**
 * Answers the thread id it was given, not the id of the new reply.
 */
async function addReplyToReviewThread(
  github: GitHubConnection,
  { threadId, body }: { threadId: string; body: string },
) {
  await mutate(github, {
    operation: 'AddPullRequestReviewThreadReply',
    field: 'addPullRequestReviewThreadReply',
    input: { pullRequestReviewThreadId: ['ID!', threadId], body: ['String!', body] },
    changed: 'comment',
    failure: 'Could not add reply to pull request review thread',
  })
  return threadId
}

/** Creates a review thread, and answers the id of its comment. */
function createReviewThread(
  github: GitHubConnection,
  { pullRequestId, ...thread }: { pullRequestId: string; path: string; body: string; line: number; side: string },
) {
  // Sends a review with a single thread made of path, body, line and side. The `COMMENT` event
  // submits it at once; without an event GitHub would keep the review pending. As the review holds
  // just this one comment, `first: 1` finds it.
  return mutate(github, {
    operation: 'AddInlineCommentToPullRequest',
    field: 'addPullRequestReview',
    input: {
      pullRequestId: ['ID!', pullRequestId],
      event: ['PullRequestReviewEvent!', 'COMMENT'],
      threads: ['[DraftPullRequestReviewThread]', [thread]],
    },
    changed: 'pullRequestReview.comments(first: 1).nodes',
    failure: 'Could not add inline comment to pull request',
  })
}

const commentIdOf = ({ commentId }: CommentEdit) =>
  requireText(commentId, 'GitHub requires "commentId" for this function.')

export const reviewWrites = {
  reviewPullRequest,
  addReplyToReviewThread,
  createReviewThread,

  // `event` comes after the spread, so it wins over one that the input might carry at run time.
  approvePullRequest: (github: GitHubConnection, input: Commented) =>
    reviewPullRequest(github, { ...input, event: 'APPROVE' }),

  requestPullRequestChanges: (github: GitHubConnection, input: Commented) =>
    reviewPullRequest(github, { ...input, event: 'REQUEST_CHANGES' }),

  commentOnPullRequest: (github: GitHubConnection, input: Commented) =>
    reviewPullRequest(github, { ...input, event: 'COMMENT' }),

  addCommentToPullRequest: (github: GitHubConnection, { pullRequest, comment }: Commented) =>
    mutate(github, {
      operation: 'AddCommentToPullRequest',
      field: 'addComment',
      input: {
        subjectId: ['ID!', nodeIdOf(pullRequest)],
        body: ['String!', requireText(comment, 'GitHub requires a comment when adding a comment to a pull request.')],
      },
      changed: 'commentEdge.node',
      failure: 'Could not add comment to pull request',
    }),

  // With a thread id the comment becomes a reply, and path, line and side are neither checked nor
  // used. Otherwise they are checked in that order, and the first bad one throws.
  addInlineCommentToPullRequest(
    github: GitHubConnection,
    input: Commented & { threadId?: string; path?: string; line?: number; side?: string },
  ) {
    const { threadId, line, side = 'RIGHT' } = input
    const pullRequestId = nodeIdOf(input.pullRequest)
    const body = requireText(
      input.comment,
      'GitHub requires a comment when adding an inline comment to a pull request.',
    )
    if (threadId) return addReplyToReviewThread(github, { threadId, body })
    const path = requireText(input.path, 'GitHub requires a file path when adding an inline comment to a pull request.')
    // Also narrows `line` from optional to a number, which `createReviewThread` needs.
    if (!isPositiveInteger(line)) {
      throw new Error('GitHub requires a positive line number when adding an inline comment to a pull request.')
    }
    // The comparison is exact, so `left` is refused. A side left undefined has already become
    // `RIGHT`.
    if (side !== 'LEFT' && side !== 'RIGHT') throw new Error('GitHub requires side to be either "LEFT" or "RIGHT".')
    return createReviewThread(github, { pullRequestId, path, body, line, side })
  },

  editComment: (github: GitHubConnection, edit: CommentEdit) =>
    mutate(github, {
      operation: 'EditComment',
      field: 'updateIssueComment',
      input: {
        id: ['ID!', commentIdOf(edit)],
        body: ['String!', requireText(edit.body, 'GitHub requires a body when editing a comment.')],
      },
      changed: 'issueComment',
      failure: 'Could not edit comment',
    }),

  // Comments on the diff are a different kind of object in GitHub than those in the conversation,
  // so this needs its own mutation and input name; `editComment` does not cover them.
  editInlineComment: (github: GitHubConnection, edit: CommentEdit) =>
    mutate(github, {
      operation: 'EditInlineComment',
      field: 'updatePullRequestReviewComment',
      input: {
        pullRequestReviewCommentId: ['ID!', commentIdOf(edit)],
        body: ['String!', requireText(edit.body, 'GitHub requires a body when editing an inline comment.')],
      },
      changed: 'pullRequestReviewComment',
      failure: 'Could not edit inline comment',
    }),
}
