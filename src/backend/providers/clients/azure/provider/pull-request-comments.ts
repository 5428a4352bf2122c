/*
 * Lists, writes and edits general comments on pull requests, and stores approvals and requests for
 * changes as the user's vote. A comment's id is a JSON list with the whole way to it, written by
 * the listing and taken apart by the edit, so an edit needs only that id and the new text. Both
 * verdicts first look up the user's id through the function passed in, then use the same helpers
 * for thread and vote.
 */
import { isText } from '#common/json/checks.ts'
import { parseJson } from '#common/json/read.ts'
import type { ProviderAccountRecord, ProviderPage } from '#common/providers/provider-records.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import type { ProviderRequestOptions } from '#backend/providers/clients/core/request.ts'
import { toParticipantRecord } from '../model/identities.ts'
import type { AzureList, AzureThread } from '../model/wire.ts'
import type { AzureRestContext, CreateRestContext } from '../rest/rest-context.ts'
import { type AzurePullRequestReference, pullRequestApiUrl } from './pull-request-writes.ts'
import { getRepoApiUrl, requireProject } from '../rest/repository-address.ts'

interface AzureComment {
  /** The full path of the comment, because its number counts only within its thread. */
  id: string
  author: ProviderAccountRecord | null
  body: string
  createdAt: Date | null
  url: string
}

interface Review {
  pullRequest: AzurePullRequestReference
  comment: string
}

/**
 * The numbers are Azure's own scale for votes; a request for changes is stored as waiting for the
 * author.
 */
const votes = { approved: 10, waitingForAuthor: -5 }

/**
 * The order must match the list built in getCommentsForPullRequest:
 * '["acme","Web","app","7","12","1"]' is comment 1 of thread 12 on pull request 7. The length
 * check runs first, so the empty defaults below never take effect.
 */
function decodeCommentId(commentId: string) {
  const parts = parseJson(commentId)
  if (!Array.isArray(parts) || parts.length !== 6 || !parts.every(isText)) {
    throw new Error('Invalid Azure DevOps comment id')
  }
  const [namespace = '', project = '', name = '', pullRequest = '', thread = '', comment = ''] = parts
  return { repo: { namespace, project, name }, pullRequest, thread, comment }
}

async function postPullRequestThread(rest: AzureRestContext, { pullRequest, comment }: Review): Promise<void> {
  // Each call opens a new thread, and parent 0 makes the comment its first one instead of a reply.
  const comments = [{ parentCommentId: 0, content: comment, commentType: 'text' }]
  await rest.send('POST', pullRequestApiUrl(rest, pullRequest, '/threads'), { comments })
}

function setReviewerVote(rest: AzureRestContext, pullRequest: AzurePullRequestReference, id: string, vote: number) {
  // Writes the user's own reviewer entry, so a later verdict replaces the earlier one.
  return rest.send('PUT', pullRequestApiUrl(rest, pullRequest, path`/reviewers/${id}`), { id, vote })
}

/** Writes general comments on pull requests, and the two verdicts, which Azure DevOps stores as the user's vote. */
export function azurePullRequestComments(
  createRestApiContext: CreateRestContext,
  getCurrentUserId: (namespace: string, options?: ProviderRequestOptions) => Promise<string>,
) {
  const commentOnPullRequest = async (input: Review, options?: ProviderRequestOptions) =>
    postPullRequestThread(createRestApiContext(options), input)

  // User ids differ between organizations, so the lookup takes the repository's owner as its
  // namespace. The project is checked first, so a repository without one fails before the id is
  // asked for.
  function findReviewer({ repository }: AzurePullRequestReference, options?: ProviderRequestOptions) {
    requireProject(repository)
    return getCurrentUserId(repository.owner.login, options)
  }

  return {
    async getCommentsForPullRequest(
      { repo, pullRequestNumber }: { repo: RepositoryInput; pullRequestNumber: number },
      options?: ProviderRequestOptions,
    ): Promise<ProviderPage<AzureComment[]>> {
      const rest = createRestApiContext(options)
      const url = getRepoApiUrl(rest, repo) + path`/pullRequests/${pullRequestNumber}/threads?api-version=6.0`
      const threads = (await rest.get<AzureList<AzureThread>>(url)).value
      // The first four parts of each comment id. Thread and comment number follow, and all are
      // turned into text because decodeCommentId accepts nothing else.
      const way = [repo.namespace, repo.project, repo.name, pullRequestNumber]
      // A thread context marks a discussion in a file, so the whole thread is dropped. System
      // comments are dropped one by one, because a thread can mix them with comments by people.
      const data = threads
        .filter((thread) => !thread.isDeleted && !thread.threadContext)
        .flatMap((thread) =>
          (thread.comments ?? [])
            .filter((comment) => comment.commentType !== 'system' && !comment.isDeleted)
            .map((comment) => ({
              id: JSON.stringify([...way, thread.id, comment.id].map(String)),
              author: comment.author ? toParticipantRecord(comment.author) : null,
              body: comment.content ?? '',
              createdAt: comment.publishedDate ? new Date(comment.publishedDate) : null,
              url: '',
            })),
        )
      return { data, pageInfo: { hasNextPage: false, endCursor: null } }
    },

    commentOnPullRequest,
    addCommentToPullRequest: commentOnPullRequest,

    async editComment({ commentId, body }: { commentId: string; body: string }, options?: ProviderRequestOptions) {
      const rest = createRestApiContext(options)
      const { repo, pullRequest, thread, comment } = decodeCommentId(commentId)
      const route = path`/pullRequests/${pullRequest}/threads/${thread}/comments/${comment}?api-version=6.0`
      await rest.send('PATCH', getRepoApiUrl(rest, repo) + route, { content: body })
    },

    async approvePullRequest(
      { pullRequest, comment }: { pullRequest: AzurePullRequestReference; comment?: string },
      options?: ProviderRequestOptions,
    ) {
      const rest = createRestApiContext(options)
      const userId = await findReviewer(pullRequest, options)
      // Waits for both writes to end, so neither is still running when the caller learns of a
      // failure. A write that succeeded is not undone when the other fails.
      const outcomes = await Promise.allSettled([
        setReviewerVote(rest, pullRequest, userId, votes.approved),
        ...(comment ? [postPullRequestThread(rest, { pullRequest, comment })] : []),
      ])
      // If both failed, the vote's error is the one thrown, because it comes first in the list.
      for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason
    },

    /**
     * Requests changes. The comment is written before the vote, so that the author never waits for changes that nobody
     * named.
     */
    async requestPullRequestChanges(review: Review, options?: ProviderRequestOptions) {
      const rest = createRestApiContext(options)
      // Looked up before anything is written, so a failure here leaves no comment behind.
      const userId = await findReviewer(review.pullRequest, options)
      await postPullRequestThread(rest, review)
      await setReviewerVote(rest, review.pullRequest, userId, votes.waitingForAuthor)
    },
  }
}
