/*
 * Looks up the one item that a typed or pasted text names, apart from lists and searches. Issues
 * go through a lookup hook of their own, while a pull request link is recognized and then fetched
 * by a query.
 */
import { skipToken, useQuery } from '@tanstack/react-query'
import { parseWebUrl } from '#common/providers/addresses/hosts.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { providerPullRequestQuery } from '../data/item-queries.ts'
import { recognizePastedLink } from '../data/pasted-link.ts'
import { useEnabledWithAccess } from '#ui/work/hosts/provider-access.ts'
import { useTypedIssueLookup } from '../data/use-typed-issue-lookup.ts'
import type { ExplorerCandidate } from './candidate.ts'
import { candidateFromIssue, candidateFromPullRequest } from './candidate-rows.ts'

interface TypedItem {
  /** The items that the text names by an address or a key. */
  candidates: ExplorerCandidate[]
  isLooking: boolean
  /** The text, where it is an address that no provider could read. */
  unreadAddress: string | undefined
}

/** Finds what was typed or pasted by its name, wherever lists end. */
export function useTypedItem(
  kind: 'issue' | 'pr',
  text: string,
  settledText: string,
  providers: readonly ProviderSummary[],
): TypedItem {
  const client = useBackendClient()
  const issue = useTypedIssueLookup({
    text: kind === 'issue' ? text : '',
    settledText: kind === 'issue' ? settledText : '',
  })
  // Works on the settled text, so that half-typed addresses start no requests.
  const pasted = kind === 'pr' ? recognizePastedLink(settledText, providers) : undefined
  const lookup = pasted?.kind === 'pr' ? pasted.lookup : undefined
  const hasAccess = useEnabledWithAccess()
  const query = providerPullRequestQuery(client, lookup ?? { providerId: 'github', url: '' })
  // The hook has to run on every render. Without a recognized link or access, skipToken takes the
  // place of the query function and nothing is fetched.
  const pullRequest = useQuery({ ...query, ...(!(lookup && hasAccess) && { queryFn: skipToken }), retry: false })

  const found = lookup && pullRequest.data ? [candidateFromPullRequest(pullRequest.data)] : []
  const candidates = kind === 'issue' ? issue.matches.map(candidateFromIssue) : found
  const isLooking = kind === 'issue' ? issue.resolving : pullRequest.isFetching
  // While the text is ahead of the settled one, the lookup still concerns the older text, and it's
  // too early to call the address unread.
  const isAddress = parseWebUrl(text) !== undefined && text === settledText
  return {
    candidates,
    isLooking,
    unreadAddress: isAddress && !isLooking && candidates.length === 0 ? text.trim() : undefined,
  }
}
