/*
 * Carries out the GraphQL mutations of one viewer on shared in-memory records. A mutation
 * typically turns a global id into a record, checks the viewer's right to it, writes through
 * `state` and answers with the view that `graph` builds. The checks come before the change they
 * guard, so the order inside a mutation matters. `mergeObstacle` knows nothing of the viewer, so
 * the merge routes of the REST API can apply the same conditions.
 */
import { labelId, milestoneId, refusal, type GitHubGraph } from './github-graph.ts'
import type { GitHubIssue, GitHubMergeMethod, GitHubPullRequest, GitHubReview } from './github-records.ts'
import { canPush, pathOf, permissionOf, type GitHubState, type GitHubViewer } from './github-state.ts'

interface ItemChange {
  title?: string
  body?: string
  state?: 'OPEN' | 'CLOSED'
  milestoneId?: string | null
  assigneeIds?: string[]
  labelIds?: string[]
}

interface CommitInput {
  branch: { repositoryNameWithOwner: string; branchName: string }
  expectedHeadOid: string
  message: { headline: string }
  fileChanges: { additions: { path: string; contents: string }[] }
}

const reviewStates: Record<string, GitHubReview['state']> = {
  APPROVE: 'APPROVED',
  REQUEST_CHANGES: 'CHANGES_REQUESTED',
  COMMENT: 'COMMENTED',
}

const unprocessable = (message: string) => refusal('UNPROCESSABLE', message)

/** Answers why the pull request can't be merged at that head, or nothing. */
export function mergeObstacle(found: GitHubPullRequest, expectedHeadOid: string | undefined): string | undefined {
  // The head is compared first, so a stale head is reported even for a closed pull request. A
  // caller that names no head skips this comparison.
  if (expectedHeadOid && expectedHeadOid !== found.headSha) return 'Expected head oid does not match the current head'
  // Only a known conflict blocks; a pull request whose `mergeable` is still UNKNOWN passes.
  if (found.state !== 'OPEN' || found.isDraft || found.mergeable === 'CONFLICTING')
    return 'Pull Request is not mergeable'
  return undefined
}

export function createMutations(state: GitHubState, viewer: GitHubViewer, graph: GitHubGraph) {
  const forbidden = () => refusal('FORBIDDEN', `${viewer.login} does not have the correct permissions to do that`)
  // The logins come in the order of `state.users`, not in that of the ids, and an id that no user
  // has is dropped without an error.
  const loginsOf = (ids: string[]) => [...state.users.values()].filter(({ id }) => ids.includes(id)).map((u) => u.login)

  // Push access to the repository or authorship of the item is enough to change it. Mutations that
  // need more, such as merging or deleting, add their own check after this one.
  function changeable(id: string) {
    const found = graph.findItem(id)
    if (!canPush(found.repository, viewer) && found.author !== viewer.login) throw forbidden()
    return found
  }
  const issue = (id: string) => changeable(id) as GitHubIssue
  const pullRequest = (id: string) => changeable(id) as GitHubPullRequest
  const changedIssue = (id: string, change: Partial<GitHubIssue>) => ({
    issue: graph.item(state.update(issue(id), change)),
  })
  const changedPullRequest = (id: string, change: Partial<GitHubPullRequest>) => ({
    pullRequest: graph.item(state.update(pullRequest(id), change)),
  })

  // `state` is renamed to `word` so that it doesn't shadow the outer `state`. The id of the item
  // lands in the rest and isn't copied into the change.
  function changeOf({ title, body, state: word, ...input }: ItemChange) {
    // Milestone and label ids consist of a prefix and a name, so cutting off the length of the
    // bare prefix leaves the name. A null milestone stops at the `&&` and stays null.
    const change = {
      title,
      body,
      state: word,
      milestone: input.milestoneId && input.milestoneId.slice(milestoneId('').length),
      assignees: input.assigneeIds && loginsOf(input.assigneeIds),
      labels: input.labelIds?.map((id) => id.slice(labelId('').length)),
    }
    // Members left undefined would otherwise reach `state.update` as explicit keys. An input with
    // just `title: 'New'` becomes `{ title: 'New' }`, while null or an empty list still goes
    // through.
    return Object.fromEntries(Object.entries(change).filter(([, value]) => value !== undefined))
  }

  function repositoryPath(id: string) {
    const found = [...state.repositories.values()].find((candidate) => candidate.id === id)
    if (!found) throw refusal('NOT_FOUND', `Could not resolve to a node with the global id of '${id}'`)
    return pathOf(found)
  }

  function editComment(id: string, body: string) {
    // Ordinary comments and the inline comments of reviews go into one list, since the search is
    // by id alone. A review's own body isn't among them.
    const comments = state.items().flatMap((item) => {
      const inline = item.kind === 'PullRequest' ? item.reviews.flatMap((review) => review.comments) : []
      return [...item.comments, ...inline]
    })
    const found = comments.find((comment) => comment.id === id)
    if (!found) throw refusal('NOT_FOUND', `Could not resolve to a node with the global id of '${id}'`)
    // The list is new but its comments are the stored objects, so assigning to the found one
    // changes the record itself.
    return Object.assign(found, { body, updatedAt: new Date().toISOString() })
  }

  const mutations = {
    createIssue: ({ repositoryId, title, body = '' }: { repositoryId: string; title: string; body?: string }) => ({
      issue: graph.item(
        state.update(state.addIssue(repositoryPath(repositoryId), { title, body, author: viewer.login })),
      ),
    }),
    updateIssue: (input: ItemChange & { id: string }) => changedIssue(input.id, changeOf(input)),
    closeIssue: (input: { issueId: string; stateReason?: GitHubIssue['stateReason'] }) =>
      changedIssue(input.issueId, { state: 'CLOSED', stateReason: input.stateReason ?? 'COMPLETED' }),
    reopenIssue: (input: { issueId: string }) =>
      changedIssue(input.issueId, { state: 'OPEN', stateReason: 'REOPENED' }),
    deleteIssue(input: { issueId: string }) {
      const found = issue(input.issueId)
      if (permissionOf(found.repository, viewer) !== 'ADMIN') throw forbidden()
      state.deleteIssue(found)
      return { repository: graph.repository(found.repository) }
    },

    createPullRequest(
      input: Record<'repositoryId' | 'headRefName' | 'baseRefName' | 'title', string> & { body?: string },
    ) {
      const path = repositoryPath(input.repositoryId)
      const { title, body = '', headRefName: headRef, baseRefName: baseRef } = input
      const isTwin = (other: GitHubPullRequest) => other.state === 'OPEN' && other.headRef === headRef
      // The search must run before `addPullRequest`, or the new pull request would find itself. A
      // closed or merged one from the same branch doesn't stand in the way.
      if (state.addRepository(path).pullRequests.some(isTwin)) throw unprocessable('A pull request already exists.')
      const created = state.addPullRequest(path, { title, body, headRef, baseRef, author: viewer.login })
      return { pullRequest: graph.item(state.update(created)) }
    },
    updatePullRequest: (input: ItemChange & { pullRequestId: string }) =>
      changedPullRequest(input.pullRequestId, changeOf(input)),
    closePullRequest: (input: { pullRequestId: string }) =>
      changedPullRequest(input.pullRequestId, { state: 'CLOSED' }),
    reopenPullRequest: (input: { pullRequestId: string }) => changedPullRequest(input.pullRequestId, { state: 'OPEN' }),
    markPullRequestReadyForReview: (input: { pullRequestId: string }) =>
      changedPullRequest(input.pullRequestId, { isDraft: false }),
    convertPullRequestToDraft: (input: { pullRequestId: string }) =>
      changedPullRequest(input.pullRequestId, { isDraft: true }),
    requestReviews({ pullRequestId, userIds, union }: { pullRequestId: string; userIds: string[]; union?: boolean }) {
      // With `union` the new logins join the present ones, otherwise they replace them. If `ann`
      // is asked already and the ids name `ann` and `bob`, the set leaves both without a repeat.
      const kept = union ? pullRequest(pullRequestId).reviewRequests : []
      return changedPullRequest(pullRequestId, { reviewRequests: [...new Set([...kept, ...loginsOf(userIds)])] })
    },
    mergePullRequest(input: { pullRequestId: string; expectedHeadOid?: string; mergeMethod?: GitHubMergeMethod }) {
      const found = pullRequest(input.pullRequestId)
      if (!canPush(found.repository, viewer)) throw forbidden()
      const obstacle = mergeObstacle(found, input.expectedHeadOid)
      if (obstacle) throw unprocessable(obstacle)
      return changedPullRequest(found.id, { state: 'MERGED', mergedWith: input.mergeMethod ?? 'MERGE' })
    },
    enqueuePullRequest(input: { pullRequestId: string; expectedHeadOid?: string }) {
      const found = pullRequest(input.pullRequestId)
      if (!found.repository.hasMergeQueue) throw unprocessable('Merge queue is not enabled for this branch')
      if (found.queueEntry) throw unprocessable('Pull request is already in the queue')
      const obstacle = mergeObstacle(found, input.expectedHeadOid)
      if (obstacle) throw unprocessable(obstacle)
      // The pull request stays open; only the entry marks it as queued. `state.update` runs first,
      // so `enqueuedAt` equals the new `updatedAt`.
      found.queueEntry = { state: 'QUEUED', enqueuedAt: state.update(found).updatedAt }
      return { mergeQueueEntry: graph.queueEntry(found) }
    },
    dequeuePullRequest(input: { id: string }) {
      const found = pullRequest(input.id)
      // Taken before the update below sets the entry to null, because the answer describes the
      // entry that was removed.
      const mergeQueueEntry = graph.queueEntry(found)
      if (!mergeQueueEntry) throw unprocessable('Pull request is not in the queue')
      found.queueRemovals.push({ createdAt: state.update(found, { queueEntry: null }).updatedAt, reason: 'manual' })
      return { mergeQueueEntry }
    },

    addComment({ subjectId, body }: { subjectId: string; body: string }) {
      // Commenting asks for neither push access nor authorship, hence `findItem` and not
      // `changeable`.
      const found = graph.findItem(subjectId)
      return { commentEdge: { node: graph.comment(found, state.addComment(found, { body, author: viewer.login })) } }
    },
    addPullRequestReview(input: { pullRequestId: string; event: string; body?: string; threads?: { body: string }[] }) {
      const found = graph.findItem(input.pullRequestId) as GitHubPullRequest
      const seed = { author: viewer.login, state: reviewStates[input.event], body: input.body ?? '' }
      return { pullRequestReview: graph.review(found, state.addReview(found, { ...seed, comments: input.threads })) }
    },
    /** A thread goes by the id of its first comment. */
    addPullRequestReviewThreadReply(input: { pullRequestReviewThreadId: string; body: string }) {
      const { pullRequestReviewThreadId: replyTo, body } = input
      const holdsThread = (review: GitHubReview) => review.comments.some(({ id }) => id === replyTo)
      const found = state.items().find((item) => item.kind === 'PullRequest' && item.reviews.some(holdsThread))
      if (found?.kind !== 'PullRequest') throw refusal('NOT_FOUND', 'Could not resolve to a thread')
      // A reply is stored as a review of its own with a single comment, which `replyTo` ties to
      // the thread. That comment is therefore the first one and is the answer.
      return { comment: state.addReview(found, { author: viewer.login, comments: [{ body, replyTo }] }).comments[0] }
    },
    updateIssueComment: ({ id, body }: { id: string; body: string }) => ({ issueComment: editComment(id, body) }),
    updatePullRequestReviewComment: (input: { pullRequestReviewCommentId: string; body: string }) => ({
      pullRequestReviewComment: editComment(input.pullRequestReviewCommentId, input.body),
    }),

    createCommitOnBranch({ branch, expectedHeadOid, message, fileChanges }: CommitInput) {
      const { repositoryNameWithOwner: path, branchName } = branch
      const repository = state.addRepository(path)
      // The caller must know the current head, so a commit can't land on a branch that has moved
      // on. A branch that doesn't exist has no oid and is refused the same way.
      if (repository.branches[branchName] !== expectedHeadOid) throw refusal('STALE_DATA', 'Expected another head')
      // Contents arrive as base64 and are kept as UTF-8 text: `aGk=` becomes `hi`.
      const files = fileChanges.additions.map((file) => [file.path, Buffer.from(file.contents, 'base64').toString()])
      const seed = { branch: branchName, message: message.headline, files: Object.fromEntries(files) }
      const { oid } = state.addCommit(path, seed)
      return { commit: graph.commit(repository, oid), ref: graph.ref(repository, branchName) }
    },
  }
  // Gives each mutation the shape of a resolver that gets its arguments as `{ input }`. The
  // `never` type lets one call fit all the different inputs, so nothing checks them here.
  return Object.fromEntries(
    Object.entries(mutations).map(([name, mutate]) => [name, ({ input }: { input: never }) => mutate(input)]),
  )
}
