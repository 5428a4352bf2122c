/*
 * Builds readers that fetch Bitbucket Cloud pull requests page by page, from a workspace or from
 * one repository, and thins out rows that repeat. A reader holds a key, the scope it covers and a
 * `readPage` that passes the cursor on to the API with the caller's token. Both kinds convert the
 * list options in the same way, so the state, page size and signal mean the same in either.
 */
import type { ProviderPullRequestRecord } from '#common/providers/provider-records.ts'
import type { PullRequestFilter, RepositoryInput } from '#common/providers/search-criteria.ts'
import type { TokenWithInfo } from '#backend/providers/clients/core/token.ts'
import type { ProvidersApi } from '#backend/providers/clients/facade/providers-api.ts'
import type { PullRequestListOptions } from '../git-host/hook-types.ts'
import { awaitsReviewOf, toProviderPullRequestStates } from '../git-host/pull-request-mapper.ts'
import type { ScopeReader } from '../git-host/scope-pages.ts'

/* Bitbucket Cloud lists what a person wrote by workspace, and what they review by repository only. */

type Reader = ScopeReader<ProviderPullRequestRecord>
type ListOptions = Pick<PullRequestListOptions, 'state' | 'filters' | 'pageSize' | 'signal'>

interface Facade {
  api: ProvidersApi
  token: TokenWithInfo
}

const toInput = ({ state, pageSize, signal }: ListOptions) => ({
  states: toProviderPullRequestStates(state),
  pageSize,
  signal,
})

export function authoredInWorkspace(
  { api, token }: Facade,
  userId: string,
  workspaceSlug: string,
  options: ListOptions,
): Reader {
  return {
    key: `author:${workspaceSlug}`,
    scope: { providerId: token.providerId, resourceId: workspaceSlug },
    readPage: (cursor) =>
      api.getPagedResult(token, 'getBitbucketPullRequestsAuthoredByUserForWorkspaceFn', {
        ...toInput(options),
        userId,
        workspaceSlug,
        cursor,
      }),
  }
}

/**
 * The pull requests of a repository that concern a person, or all without one. `reviewer` includes those that the
 * person has reviewed already.
 */
export function inRepository(
  { api, token }: Facade,
  repo: RepositoryInput,
  person: { id: string; role: PullRequestFilter | 'reviewer' } | undefined,
  options: ListOptions,
): Reader {
  const repositoryId = `${repo.namespace}/${repo.name}`
  // The author is matched by login and the other roles by reviewer id. Without a person this is
  // undefined, and spreading it into the request adds nothing.
  const filter = person && (person.role === 'author' ? { authorLogin: person.id } : { reviewerId: person.id })
  return {
    key: `${person?.role}:${repositoryId}`,
    scope: { providerId: token.providerId, repositoryId },
    async readPage(cursor) {
      const page = await api.getPullRequestsForRepo(token, repo, { ...toInput(options), ...filter, cursor })
      if (person?.role !== 'review-requested') return page
      // Filtering happens after the fetch, so a page can come out short or even empty although
      // more pages follow. The other fields of the page are kept.
      return { ...page, values: page.values.filter((record) => awaitsReviewOf(record, ({ id }) => id === person.id)) }
    },
  }
}

/** Keeps the first row with each address. */
export function distinctByUrl<Row extends { url: string | null }>(rows: readonly Row[]): Row[] {
  const seen = new Set<string | null>()
  // `add` answers the set, which is truthy, so a first sight passes. Null counts as an address
  // too: a, null, a, null becomes a, null.
  return rows.filter(({ url }) => !seen.has(url) && seen.add(url))
}
