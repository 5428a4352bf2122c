/*
 * Builds the query for a provider's projects and lets earlier findings survive a partial read. The
 * answer comes through `readCurrent`, is merged with what the cache holds under the same key, and
 * the merged list becomes the new cache entry, on which the next read builds in turn.
 */
import { queryOptions, type QueryClient } from '@tanstack/react-query'
import { filterRowsByReadCoverage } from '#common/providers/coverage/read-coverage.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { ProjectList } from '#common/providers/read-answers.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { connectionFingerprint } from '#ui/foundation/providers/connections.ts'
import { staleTimes } from '#ui/work/hosts/stale-times.ts'
import { readCurrent } from './read-current.ts'

export interface ProjectsTarget {
  providerId: ProviderId
  org?: string | null
}

/** What a read could not reach stays as an earlier one has found it. */
export const mergeProjectLists = (known: ProjectList | undefined, answer: ProjectList): ProjectList => {
  // With nothing known yet, both the rows and the set of providers are empty, and the answer is
  // returned as it came.
  const kept = filterRowsByReadCoverage(
    known?.projects ?? [],
    answer,
    new Set(known?.projects.map(({ providerId }) => providerId)),
  )
  // An id counts only together with its base address, since two installations may use the same
  // one. Known A and B, of which B is kept, and an answer with a newer A give the new A, then B.
  const found = new Set(answer.projects.map(({ id, baseUrl }) => `${baseUrl} ${id}`))
  const missing = kept.filter(({ id, baseUrl }) => !found.has(`${baseUrl} ${id}`))
  return missing.length === 0 ? answer : { ...answer, projects: [...answer.projects, ...missing] }
}

export function providerProjectsQuery(
  { provider }: Pick<BackendClient, 'provider'>,
  queryClient: QueryClient,
  { providerId, org = null }: ProjectsTarget,
  summary: ProviderSummary | undefined,
) {
  // The fingerprint of the connections is part of the key, so the merge does not carry over
  // projects that were found with other connections.
  const queryKey = queryKeys.providerProjects(providerId, org, summary ? connectionFingerprint(summary) : '')
  return queryOptions({
    queryKey,
    async queryFn({ signal }) {
      const answer = await readCurrent(() =>
        withAbortSignal(provider, { signal }).listProviderProjects({ providerId, org }),
      )
      // Looked up after the read has ended, so the merge starts from what is cached by then.
      return mergeProjectLists(queryClient.getQueryData<ProjectList>(queryKey), answer)
    },
    staleTime: staleTimes.projects,
  })
}
