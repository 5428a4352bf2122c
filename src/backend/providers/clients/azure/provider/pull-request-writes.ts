/*
 * Turns changes to an Azure DevOps pull request into REST calls: completing it, and changing its
 * labels, reviewers and description. A REST context is created from the caller's options for each
 * request, so nothing is remembered between calls. Merging goes through the general PATCH method,
 * and replacing labels goes through the single add and remove methods. Additions are confirmed by
 * an id in the answer, while removals rely on the request itself rejecting.
 */
import type { ProviderPage } from '#common/providers/provider-records.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import type { ProviderRequestOptions } from '#backend/providers/clients/core/request.ts'
import type { AzurePullRequest } from '../model/wire.ts'
import type { AzureRestContext, CreateRestContext } from '../rest/rest-context.ts'
import { getRepoApiUrl } from '../rest/repository-address.ts'

interface Label {
  id: string | null
  name: string
}

/** A pull request as the person saw it. */
export interface AzurePullRequestReference {
  id: string
  /**
   * The merge sends `oid` as the source commit that the completion is meant for.
   */
  headRef: { oid: string | null } | null
  repository: { name: string; project?: string; owner: { login: string } }
  /**
   * May be left out for most writes, but replacing the labels throws without it, because the
   * difference is worked out from this list.
   */
  labels?: readonly Label[]
}

type Write<Input = object> = Input & { pullRequest: AzurePullRequestReference }

/**
 * Maps merge method names to Azure's. A missing or unlisted name gives undefined, which
 * `JSON.stringify` drops, so the request then names no strategy.
 */
const mergeStrategies: Record<string, string> = {
  MERGE_COMMIT: 'noFastForward',
  REBASE: 'rebase',
  REBASE_THEN_MERGE_COMMIT: 'rebaseMerge',
  SQUASH: 'squash',
}

/**
 * Typed as a set of unknown so that a `mergeStatus` of any type, even undefined, can be looked up
 * without a cast.
 */
const failedMergeStatuses = new Set<unknown>(['conflicts', 'failure', 'rejectedByPolicy'])

/**
 * Puts `below` between the pull request's id and the query, so it must start with a slash, have
 * its values already encoded and hold no query of its own. With id 7 and `/labels`, the address
 * ends in `/pullrequests/7/labels?api-version=6.0`.
 */
export function pullRequestApiUrl(
  rest: AzureRestContext,
  { id, repository }: AzurePullRequestReference,
  below: string,
  apiVersion = '6.0',
): string {
  const repo = { namespace: repository.owner.login, project: repository.project, name: repository.name }
  return `${getRepoApiUrl(rest, repo)}${path`/pullrequests/${id}`}${below}?api-version=${apiVersion}`
}

export function azurePullRequestWrites(createRestApiContext: CreateRestContext) {
  // Named so that methods can call each other through `writes` instead of `this`; they keep
  // working when a caller detaches them from the object.
  const writes = {
    // Takes a body that is already serialized, and sends it with the API version that
    // `requireResource` resolves for the owner, not with the default of `pullRequestApiUrl`.
    async updatePullRequest(pullRequest: AzurePullRequestReference, body: string, options?: ProviderRequestOptions) {
      const rest = createRestApiContext(options)
      const { apiVersion } = await rest.requireResource(pullRequest.repository.owner.login, 'pullRequests')
      const url = pullRequestApiUrl(rest, pullRequest, '', apiVersion)
      const headers = { 'Content-Type': 'application/json' }
      return rest.request<Partial<AzurePullRequest> | null>({ url, method: 'PATCH', headers, body })
    },

    /** Merges a pull request. The server refuses when its head is no longer the commit that the person saw. */
    async mergePullRequest(
      { pullRequest, mergeStrategy }: Write<{ mergeStrategy?: string }>,
      options?: ProviderRequestOptions,
    ): Promise<void> {
      const completion = {
        completionOptions: { mergeStrategy: mergeStrategies[mergeStrategy ?? ''] },
        lastMergeSourceCommit: { commitId: pullRequest.headRef?.oid },
        status: 'completed',
      }
      // A successful response isn't proof of a merge, so its body is checked too. Status `active`
      // with merge status `queued` passes, but `active` with `conflicts` throws, as does an empty
      // body or one without a status.
      const { body } = await writes.updatePullRequest(pullRequest, JSON.stringify(completion), options)
      // An accepted merge may still be `active`: the server completes it in the background.
      if (!body?.status || body.status === 'abandoned' || failedMergeStatuses.has(body.mergeStatus)) {
        throw new Error('Could not merge pull request')
      }
    },

    async addPullRequestLabel({ pullRequest, label }: Write<{ label: Label }>, options?: ProviderRequestOptions) {
      const rest = createRestApiContext(options)
      const url = pullRequestApiUrl(rest, pullRequest, '/labels')
      // Only the name is sent; the label's own id plays no part in adding it.
      const answer = await rest.send<{ id?: string } | null>('POST', url, { name: label.name })
      if (!answer?.id) throw new Error('Could not add pull request label')
    },

    // The label is addressed by its name, so a label whose id is null can be removed too.
    async removePullRequestLabel({ pullRequest, label }: Write<{ label: Label }>, options?: ProviderRequestOptions) {
      const rest = createRestApiContext(options)
      await rest.request({ url: pullRequestApiUrl(rest, pullRequest, path`/labels/${label.name}`), method: 'DELETE' })
    },

    /**
     * Replaces the labels. New ones are added before others are removed, so that a failure in between leaves too many
     * and never too few.
     */
    async setPullRequestLabels(
      { pullRequest, labels }: Write<{ labels: readonly Label[] }>,
      options?: ProviderRequestOptions,
    ) {
      // The caller's list is the starting point, and the server isn't asked for its current
      // labels. An empty list is valid and means that there is nothing to remove; only a missing
      // one throws.
      const current = pullRequest.labels
      if (!current) throw new Error('Azure DevOps requires "labels" for this function.')
      // Builds a filter that keeps the labels whose id isn't in `list`. With current ids 1 and 2
      // and wanted ids 2 and 3, the first loop adds 3, the second removes 1, and 2 is left alone.
      const lackedBy = (list: readonly Label[]) => (label: Label) => !list.some(({ id }) => id === label.id)
      // Requests run one at a time, so the first failure stops the rest, including all the
      // removals.
      for (const label of labels.filter(lackedBy(current))) {
        await writes.addPullRequestLabel({ pullRequest, label }, options)
      }
      for (const label of current.filter(lackedBy(labels))) {
        await writes.removePullRequestLabel({ pullRequest, label }, options)
      }
    },

    async addPullRequestReviewer(
      { pullRequest, reviewer, isRequired }: Write<{ reviewer: { id: string }; isRequired?: boolean }>,
      options?: ProviderRequestOptions,
    ) {
      const rest = createRestApiContext(options)
      const url = pullRequestApiUrl(rest, pullRequest, path`/reviewers/${reviewer.id}`)
      const answer = await rest.send<{ id?: string } | null>('PUT', url, { id: reviewer.id, isRequired })
      if (!answer?.id) throw new Error('Could not add pull request reviewer')
    },

    async removePullRequestReviewer(
      { pullRequest, reviewer }: Write<{ reviewer: { id: string } }>,
      options?: ProviderRequestOptions,
    ) {
      const rest = createRestApiContext(options)
      const url = pullRequestApiUrl(rest, pullRequest, path`/reviewers/${reviewer.id}`)
      await rest.request({ url, method: 'DELETE', headers: { Accept: 'application/json' } })
    },

    async setPullRequestDescription(
      { repo, number, description }: { repo: RepositoryInput; number: number; description: string },
      options?: ProviderRequestOptions,
    ): Promise<ProviderPage<{ description: string }>> {
      const rest = createRestApiContext(options)
      // The input is a repository and a number, not a pull request reference, so the address is
      // built here and not by `pullRequestApiUrl`.
      const url = getRepoApiUrl(rest, repo) + path`/pullrequests/${number}?api-version=6.0`
      const answer = await rest.send<Partial<AzurePullRequest> | null>('PATCH', url, { description })
      // The server's text wins, even when it is empty; the text that was sent is returned only
      // when the answer has no description.
      return { data: { description: answer?.description ?? description } }
    },
  }
  return writes
}
