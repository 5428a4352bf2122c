/*
 * Works in two steps: the plan turns each key of a branch name into lookups, and the second
 * function reads them. Both keep one entry per key in the same order, so results can be matched to
 * the plan by index.
 */
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { IssueLookup } from '#common/providers/read-requests.ts'
import type { ProviderIssueRow } from '#common/providers/rows.ts'
import type { CorrelationCache, CorrelationContext } from './correlation-cache.ts'
import { candidateIssueKeys } from './issue-keys.ts'
import type { LinkReadResult, LinkReads } from './link-reads.ts'

/**
 * Its order is the order of the lookups, whatever the order of the connected providers.
 */
const keyedTrackers: ProviderId[] = ['jira', 'jiraServer', 'linear']

/** Finds out where to look for each key in a branch's name: numbers in the repository, and other keys on trackers. */
export async function planBranchIssues(
  cache: CorrelationCache,
  reads: LinkReads,
  { branch, repoPath }: CorrelationContext,
): Promise<IssueLookup[][]> {
  const connected = (await cache.providers()).flatMap(({ id, connected: is }) => (is ? [id] : []))
  const trackers = keyedTrackers.filter((id) => connected.includes(id)).map((providerId) => ({ providerId }))
  const planning = candidateIssueKeys(branch ?? '').map(async (identifier) => {
    // `123` is looked up in the repository's issue scopes, `ABC-12` on the connected trackers.
    // With no such tracker, its list of lookups is empty.
    const scopes = /^\d+$/.test(identifier) ? await reads.listIssueScopes(repoPath, connected) : trackers
    return scopes.map((scope) => ({ ...scope, identifier, state: 'all' as const }))
  })
  return Promise.all(planning)
}

export const resolveBranchIssues = (
  reads: LinkReads,
  plan: readonly IssueLookup[][],
): Promise<LinkReadResult<ProviderIssueRow>[]> =>
  Promise.all(plan.map((lookups) => reads.readIssueByLookups(lookups, 'an issue that a branch names', () => true)))
