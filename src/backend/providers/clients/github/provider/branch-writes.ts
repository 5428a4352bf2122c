/** Writes that name a repository: the asynchronous merge, stacks, a description, and a commit. */
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { ProviderArgumentError, ProviderGraphQLError } from '#backend/providers/clients/core/errors.ts'
import { assertPositiveInteger, isPositiveInteger } from '#backend/providers/clients/core/paging.ts'
import { writeDocument } from '../host/read.ts'
import { runningMergeOf } from '../host/running-merge.ts'
import { nameOf, type GitHubConnection } from './connection.ts'
import { mergeStrategies, type MergeStrategy } from './item-writes.ts'
import { htmlOf, toStackRecord } from './records.ts'

/**
 * The least that these writes need of a pull request. Only `mergePullRequestAsync` reads
 * `headRef`, so the other callers may leave it out.
 */
interface NumberedPullRequest {
  number: number
  repository: { name: string; owner: { login: string } }
  headRef?: { oid: string | null } | null
}

type MergeAction = 'default' | 'merge_queue' | 'direct_merge'

/**
 * `status` decides which other fields exist, so check it before reading them. The `uuid` of a
 * pending merge is what `getPullRequestAsyncMergeResult` takes to ask for the outcome later.
 */
export type AsyncMergeResult = { message: string } & (
  | { status: 'merged'; mergeCommitOid: string }
  | { status: 'enqueued' | 'failed' }
  | {
      status: 'pending'
      uuid: string
      mergeStrategy: MergeStrategy | null
      mergeAction: MergeAction
      expectedHeadOid: string
      bypassRules: boolean
    }
)

/**
 * The REST answer in GitHub's own names. `status` is a plain string and each detail may be
 * missing, so `toAsyncMergeResult` has to check the one and fill in the others.
 */
interface AsyncMergeAnswer {
  status: string
  details?: Partial<Record<'message' | 'sha' | 'uuid' | 'merge_method' | 'expected_head_sha', string>> & {
    merge_action?: MergeAction
    bypass_rules?: boolean
  }
}

/**
 * Used for the start of a merge as well as for later questions about it, so both give the same
 * shape. Missing details become an empty string, null, 'default' or false, and callers never see
 * undefined.
 */
function toAsyncMergeResult({ status, details = {} }: AsyncMergeAnswer): AsyncMergeResult {
  const { message = '' } = details
  if (status === 'merged') return { status, message, mergeCommitOid: details.sha ?? '' }
  if (status === 'enqueued' || status === 'failed') return { status, message }
  // Whatever passes this line is returned as pending. Without the check, a status that is new to
  // this code would look like a merge that is still running.
  if (status !== 'pending') throw new Error(`GitHub reported an unrecognized async merge status '${status}'.`)
  // `mergeStrategies` leads from a strategy to GitHub's merge method, and this looks it up
  // backwards: the first strategy whose value equals `merge_method` wins. A method that belongs to
  // none of them gives null.
  const strategies = Object.keys(mergeStrategies) as MergeStrategy[]
  return {
    status,
    message,
    uuid: details.uuid ?? '',
    mergeStrategy: strategies.find((strategy) => mergeStrategies[strategy] === details.merge_method) ?? null,
    mergeAction: details.merge_action ?? 'default',
    expectedHeadOid: details.expected_head_sha ?? '',
    bypassRules: details.bypass_rules ?? false,
  }
}

/**
 * Builds the path parameters that the pull request routes share. The number is checked first, so a
 * bad one throws before a request is made, with the name of the calling method in the error.
 */
function targetOf({ repository, number }: NumberedPullRequest, method: string) {
  assertPositiveInteger('pullRequest.number', number, method)
  return { owner: repository.owner.login, repo: repository.name, pull_number: number }
}

function assertDistinct(numbers: number[], method: string): void {
  // A set drops repeated numbers: [3, 5, 3] has length 3 but a set of size 2, and is refused. The
  // empty list needs its own test, because `every` is true for it.
  if (numbers.length === 0 || !numbers.every(isPositiveInteger) || new Set(numbers).size < numbers.length) {
    throw new ProviderArgumentError('github', `GitHub requires a list of distinct pull request numbers for ${method}.`)
  }
}

export const branchWrites = {
  async mergePullRequestAsync(
    github: GitHubConnection,
    input: {
      pullRequest: NumberedPullRequest
      mergeStrategy?: MergeStrategy
      mergeAction?: MergeAction
      commitTitle?: string | null
      commitMessage?: string | null
      bypassRules?: boolean
    },
  ) {
    // A null head, title or message becomes undefined, which JSON leaves out, whereas null would
    // be written. An empty title is kept, since `??` replaces only null and undefined. Without a
    // strategy, `merge_method` stays undefined as well.
    const parameters = {
      ...targetOf(input.pullRequest, 'mergePullRequestAsync'),
      sha: input.pullRequest.headRef?.oid ?? undefined,
      merge_method: input.mergeStrategy && mergeStrategies[input.mergeStrategy],
      merge_action: input.mergeAction,
      commit_title: input.commitTitle ?? undefined,
      commit_message: input.commitMessage ?? undefined,
      bypass_rules: input.bypassRules,
    }
    // The second handler of `then` sees only a failed request. The answer is converted after this
    // statement, so an error about an unrecognized status is not mistaken for a failed request.
    const answer: AsyncMergeAnswer = await github
      .rest('PUT /repos/{owner}/{repo}/pulls/{pull_number}/merge-async', parameters)
      .then(
        ({ body }) => body,
        (error: unknown) => {
          // A request can fail because a merge is already running. If `runningMergeOf` finds one
          // in the error, it is used like a normal answer, so the caller gets a result for it. Any
          // other error is thrown on unchanged.
          const running = runningMergeOf(error)
          if (!running) throw error
          return running
        },
      )
    return { data: toAsyncMergeResult(answer) }
  },

  async getPullRequestAsyncMergeResult(
    github: GitHubConnection,
    { pullRequest, uuid }: { pullRequest: NumberedPullRequest; uuid: string },
  ) {
    const target = targetOf(pullRequest, 'getPullRequestAsyncMergeResult')
    // `toAsyncMergeResult` gives an empty `uuid` when GitHub sends none. Passing that on ends
    // here, and not in a request whose path lacks its last part.
    if (!uuid) throw new ProviderArgumentError('github', 'GitHub requires "uuid" for getPullRequestAsyncMergeResult.')
    const route = 'GET /repos/{owner}/{repo}/pulls/{pull_number}/merge-async/{uuid}'
    return { data: toAsyncMergeResult((await github.rest(route, { ...target, uuid })).body) }
  },

  async createPullRequestStack(
    github: GitHubConnection,
    { repo, pullRequestNumbers }: { repo: RepositoryInput; pullRequestNumbers: number[] },
  ) {
    // Checked before the request, so a list with duplicates never creates a stack.
    assertDistinct(pullRequestNumbers, 'createPullRequestStack')
    const input = { ...nameOf(repo), pull_requests: pullRequestNumbers }
    return { data: toStackRecord((await github.rest('POST /repos/{owner}/{repo}/stacks', input)).body) }
  },

  async addPullRequestsToStack(
    github: GitHubConnection,
    input: { repo: RepositoryInput; stackNumber: number; pullRequestNumbers: number[] },
  ) {
    // Renamed to the names that the route and its body use, so that they can be passed on as they
    // are.
    const { repo, stackNumber: stack_number, pullRequestNumbers: pull_requests } = input
    assertPositiveInteger('stackNumber', stack_number, 'addPullRequestsToStack')
    assertDistinct(pull_requests, 'addPullRequestsToStack')
    const route = 'POST /repos/{owner}/{repo}/stacks/{stack_number}/add'
    const { body } = await github.rest(route, { ...nameOf(repo), stack_number, pull_requests })
    return { data: toStackRecord(body) }
  },

  /** Dissolves a stack. Answers what is left of it, or null when nothing is. */
  async unstackPullRequestStack(
    github: GitHubConnection,
    { repo, stackNumber }: { repo: RepositoryInput; stackNumber: number },
  ) {
    assertPositiveInteger('stackNumber', stackNumber, 'unstackPullRequestStack')
    const route = 'POST /repos/{owner}/{repo}/stacks/{stack_number}/unstack'
    const { body } = await github.rest(route, { ...nameOf(repo), stack_number: stackNumber })
    // An answer without a body means that no stack remains, so `toStackRecord` is called only when
    // there is one.
    return { data: body ? toStackRecord(body) : null }
  },

  async setPullRequestDescription(
    github: GitHubConnection,
    { pullRequest, description }: { pullRequest: NumberedPullRequest; description: string },
  ) {
    const { body } = await github.rest(
      'PATCH /repos/{owner}/{repo}/pulls/{pull_number}',
      { ...targetOf(pullRequest, 'setPullRequestDescription'), body: description },
      { headers: { Accept: 'application/vnd.github+json' } },
    )
    // GitHub may answer null for a description that was cleared. The text that was sent then
    // stands in for it, so setting '' gives '' and not null.
    return { data: { description: body.body ?? description, descriptionHtml: htmlOf(body) } }
  },

  /** Creates a commit on a branch. GitHub refuses it when the branch has moved on from the target's commit. */
  async createCommit(
    github: GitHubConnection,
    input: {
      repo: RepositoryInput
      target: { name: string; oid: string }
      summary: string
      description?: string
      /** The changed files. One without contents is deleted. */
      files: { path: string; contents?: string | Uint8Array }[]
    },
  ) {
    const { repo, target, files } = input
    type Created = {
      commit: Record<'oid' | 'authoredDate' | 'committedDate', string> | null
      ref: { name: string } | null
    }
    // Each file lands in exactly one list, as an empty array makes `flatMap` skip it in the other.
    // The test is for undefined and not for falsy, so contents of '' write an empty file and do
    // not delete it. Contents are sent as base64: 'hi' becomes 'aGk='.
    const fileChanges = {
      additions: files.flatMap(({ path, contents }) =>
        contents === undefined ? [] : { path, contents: Buffer.from(contents).toString('base64') },
      ),
      deletions: files.flatMap(({ path, contents }) => (contents === undefined ? { path } : [])),
    }
    // Each entry pairs a GraphQL type with a value. The keys must match the `$` names in the
    // selection below, and file contents or messages never become part of the query text.
    const mutation = writeDocument(
      'mutation createCommitOnBranch',
      {
        branchName: ['String!', target.name],
        expectedHeadOid: ['GitObjectID!', target.oid],
        fileChanges: ['FileChanges!', fileChanges],
        message: ['CommitMessage!', { headline: input.summary, body: input.description }],
        repositoryNameWithOwner: ['String!', `${repo.namespace}/${repo.name}`],
      },
      `createCommitOnBranch(input: {
        branch: { repositoryNameWithOwner: $repositoryNameWithOwner, branchName: $branchName }
        expectedHeadOid: $expectedHeadOid, fileChanges: $fileChanges, message: $message
      }) { commit { authoredDate committedDate oid } ref { name } }`,
    )
    const { data, errors } = await github.mutate<{ createCommitOnBranch: Created | null }>(mutation)
    const created = data?.createCommitOnBranch
    // A missing result and a null commit both count as failure, and GitHub's errors go along to
    // explain it.
    if (!created?.commit) throw new ProviderGraphQLError('Could not create commit', errors)
    const { oid, authoredDate, committedDate } = created.commit
    const commit = { oid, authoredDate: new Date(authoredDate), committedDate: new Date(committedDate) }
    // The ref may be null even though the commit exists, so the requested branch name is the
    // fallback.
    return { data: { name: created.ref?.name ?? target.name, commit } }
  },
}
