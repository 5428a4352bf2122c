/** Writes that go by a repository's name: the asynchronous merge, stacks, a description, a commit. */
import { recordOf } from '#common/json/read.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { ProviderArgumentError, ProviderFetchError } from '#backend/providers/clients/core/errors.ts'
import { assertPositiveInteger, isPositiveInteger } from '#backend/providers/clients/core/paging.ts'
import { versionedRestHeaders } from '../model/github-service.ts'
import type { StackResource } from '../model/nodes.ts'
import { required, type GitHubConnection } from './connection.ts'
import { mergeStrategies, type MergeStrategy } from './item-writes.ts'
import { toStackRecord } from './records.ts'

interface NumberedPullRequest {
  number: number
  repository: { name: string; owner: { login: string } }
  headRef?: { oid: string | null } | null
}

type MergeAction = 'default' | 'merge_queue' | 'direct_merge'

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

interface AsyncMergeAnswer {
  status: string
  details?: Partial<Record<'message' | 'sha' | 'uuid' | 'merge_method' | 'expected_head_sha', string>> & {
    merge_action?: MergeAction
    bypass_rules?: boolean
  }
}

function toAsyncMergeResult({ status, details = {} }: AsyncMergeAnswer): AsyncMergeResult {
  const { message = '' } = details
  if (status === 'merged') return { status, message, mergeCommitOid: details.sha ?? '' }
  if (status === 'enqueued' || status === 'failed') return { status, message }
  if (status !== 'pending') throw new Error(`GitHub reported an unrecognized async merge status '${status}'.`)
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

function addressOf({ repository, number }: NumberedPullRequest, method: string): string {
  assertPositiveInteger('pullRequest.number', number, method)
  return path`/repos/${repository.owner.login}/${repository.name}/pulls/${number}`
}

const stacksOf = ({ namespace, name }: RepositoryInput) => path`/repos/${namespace}/${name}/stacks`

async function postStack(github: GitHubConnection, address: string, numbers: number[], method: string) {
  if (numbers.length === 0 || !numbers.every(isPositiveInteger) || new Set(numbers).size < numbers.length) {
    throw new ProviderArgumentError('github', `GitHub requires a list of distinct pull request numbers for ${method}.`)
  }
  const request = { method: 'POST', headers: versionedRestHeaders, json: { pull_requests: numbers } }
  return { data: toStackRecord((await github.rest<StackResource>(address, request)).body) }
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
    const address = `${addressOf(input.pullRequest, 'mergePullRequestAsync')}/merge-async`
    const json = {
      sha: input.pullRequest.headRef?.oid ?? undefined,
      merge_method: input.mergeStrategy && mergeStrategies[input.mergeStrategy],
      merge_action: input.mergeAction,
      commit_title: input.commitTitle ?? undefined,
      commit_message: input.commitMessage ?? undefined,
      bypass_rules: input.bypassRules,
    }
    const { body } = await github
      .rest(address, { method: 'PUT', headers: versionedRestHeaders, json })
      .catch((error: unknown) => {
        const isRunning =
          error instanceof ProviderFetchError &&
          error.status === 409 &&
          recordOf(error.response.body)?.status === 'pending'
        if (!isRunning) throw error
        return error.response
      })
    return { data: toAsyncMergeResult(body as AsyncMergeAnswer) }
  },

  async getPullRequestAsyncMergeResult(
    github: GitHubConnection,
    { pullRequest, uuid }: { pullRequest: NumberedPullRequest; uuid: string },
  ) {
    const address = addressOf(pullRequest, 'getPullRequestAsyncMergeResult')
    if (!uuid) throw new ProviderArgumentError('github', 'GitHub requires "uuid" for getPullRequestAsyncMergeResult.')
    const { body } = await github.rest<AsyncMergeAnswer>(address + path`/merge-async/${uuid}`, {
      headers: versionedRestHeaders,
    })
    return { data: toAsyncMergeResult(body) }
  },

  createPullRequestStack: (
    github: GitHubConnection,
    { repo, pullRequestNumbers }: { repo: RepositoryInput; pullRequestNumbers: number[] },
  ) => postStack(github, stacksOf(repo), pullRequestNumbers, 'createPullRequestStack'),

  addPullRequestsToStack(
    github: GitHubConnection,
    {
      repo,
      stackNumber,
      pullRequestNumbers,
    }: { repo: RepositoryInput; stackNumber: number; pullRequestNumbers: number[] },
  ) {
    assertPositiveInteger('stackNumber', stackNumber, 'addPullRequestsToStack')
    return postStack(github, `${stacksOf(repo)}/${stackNumber}/add`, pullRequestNumbers, 'addPullRequestsToStack')
  },

  /** Null when nothing is left of the stack. */
  async unstackPullRequestStack(
    github: GitHubConnection,
    { repo, stackNumber }: { repo: RepositoryInput; stackNumber: number },
  ) {
    assertPositiveInteger('stackNumber', stackNumber, 'unstackPullRequestStack')
    const request = { method: 'POST', headers: versionedRestHeaders }
    const { body } = await github.rest<StackResource | null | ''>(`${stacksOf(repo)}/${stackNumber}/unstack`, request)
    return { data: body ? toStackRecord(body) : null }
  },

  async setPullRequestDescription(
    github: GitHubConnection,
    { pullRequest, description }: { pullRequest: NumberedPullRequest; description: string },
  ) {
    const { body } = await github.rest<{ body?: string | null; body_html?: string }>(
      addressOf(pullRequest, 'setPullRequestDescription'),
      {
        method: 'PATCH',
        headers: { Accept: 'application/vnd.github+json' },
        json: { body: description },
      },
    )
    return { data: { description: body.body ?? description, descriptionHtml: body.body_html ?? null } }
  },

  /** GitHub refuses it when the branch has moved on from the target's commit. */
  async createCommit(
    github: GitHubConnection,
    input: {
      repo: RepositoryInput
      target: { name: string; oid: string }
      summary: string
      description?: string
      /** A file without contents is deleted. */
      files: { path: string; contents?: string | Uint8Array }[]
    },
  ) {
    const { repo, target, files } = input
    type Created = {
      commit: Record<'oid' | 'authoredDate' | 'committedDate', string> | null
      ref: { name: string } | null
    }
    const answer = await github.graphql<{ createCommitOnBranch: Created | null }>(
      `mutation createCommitOnBranch(
        $branchName: String!, $expectedHeadOid: GitObjectID!, $fileChanges: FileChanges!, $message: CommitMessage!,
        $repositoryNameWithOwner: String!
      ) {
        createCommitOnBranch(input: {
          branch: { repositoryNameWithOwner: $repositoryNameWithOwner, branchName: $branchName }
          expectedHeadOid: $expectedHeadOid, fileChanges: $fileChanges, message: $message
        }) { commit { authoredDate committedDate oid } ref { name } }
      }`,
      {
        branchName: target.name,
        expectedHeadOid: target.oid,
        fileChanges: {
          additions: files.flatMap(({ path: file, contents }) =>
            contents === undefined ? [] : { path: file, contents: Buffer.from(contents).toString('base64') },
          ),
          deletions: files.flatMap(({ path: file, contents }) => (contents === undefined ? { path: file } : [])),
        },
        message: { headline: input.summary, body: input.description },
        repositoryNameWithOwner: `${repo.namespace}/${repo.name}`,
      },
    )
    const created = answer.data?.createCommitOnBranch
    const { oid, authoredDate, committedDate } = required(created?.commit, answer, 'Could not create commit')
    const commit = { oid, authoredDate: new Date(authoredDate), committedDate: new Date(committedDate) }
    return { data: { name: created?.ref?.name ?? target.name, commit } }
  },
}
