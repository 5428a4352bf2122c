/*
 * Turns typed text into issues: the text is read as references for the connected providers, each
 * reference becomes one query, and an answer counts only if it fits its reference. Queries wait
 * until the typed and the settled text agree. Status and matches are derived from the queries on
 * each render, with no state of their own.
 */
import { useQueries } from '@tanstack/react-query'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderIssue } from '#common/providers/rows.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { readIssueReferences, type IssueReference } from './issue-references.ts'
import { itemAnswersLink } from './item-links.ts'
import { providerIssueQuery } from './item-queries.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'

export interface TypedIssue {
  providerId: ProviderId
  issue: ProviderIssue
}

export interface TypedIssueLookup {
  matches: TypedIssue[]
  /** `missing`: every tracker has answered, and none has the issue. */
  status: 'idle' | 'pending' | 'found' | 'missing' | 'failed'
  kind: IssueReference['kind'] | undefined
  /** An answer is still to come. */
  resolving: boolean
}

interface TypedIssueOptions {
  text: string
  /** The text once nobody types any more: nothing is asked before. */
  settledText: string
  /** Only these are asked. */
  providers?: readonly ProviderId[]
}

/** Looks up the issue whose key or link was typed into a search field. */
export function useTypedIssueLookup({ text, settledText, providers }: TypedIssueOptions): TypedIssueLookup {
  const client = useBackendClient()
  const { data: connected = [], isPending: isLoading } = useProvidersQuery()
  const references = readIssueReferences(text, connected).filter(
    ({ providerId }) => !providers || providers.includes(providerId),
  )
  const isSettled = text.trim() === settledText.trim()
  // A lookup is not retried, so a failure shows after the first attempt.
  const reads = useQueries({
    queries: references.map(({ lookup }) => ({
      ...providerIssueQuery(client, lookup),
      enabled: isSettled,
      retry: false,
    })),
  })
  // A disabled query can still return cached data, so unsettled text is ruled out here too.
  const matches = isSettled
    ? references.flatMap((reference, index) => {
        // `useQueries` answers in the order of its queries, so the index pairs each read with its
        // reference.
        const issue = reads[index]?.data
        return issue && answers(reference, issue) ? [{ providerId: reference.providerId, issue }] : []
      })
    : []
  const statusOf = (): TypedIssueLookup['status'] => {
    // The order matters: one match is enough while other providers still answer or have failed.
    // With one empty answer and one error the result is 'failed', as the issue may be where the
    // read failed.
    if (!isSettled || references.length === 0) return 'idle'
    if (matches.length > 0) return 'found'
    if (reads.some((read) => read.isPending)) return 'pending'
    return reads.some((read) => read.isError) ? 'failed' : 'missing'
  }
  const status = statusOf()
  // Until the providers are loaded there may be no references, so the shape of the text decides:
  // 'ABC-12' or a web address is worth waiting for, 'fix login' is not.
  const namesIssue = /^(?:https?:\/\/\S+|[a-z]\w*-\d+)$/i.test(text.trim())
  return {
    matches,
    status,
    kind: references.find(({ kind }) => kind === 'link')?.kind ?? references[0]?.kind,
    resolving: isLoading ? namesIssue : references.length > 0 && (!isSettled || status === 'pending'),
  }
}

/**
 * Only the issue's keys are put in upper case, so `lookup.identifier` has to be in upper case
 * already. An issue also fits by the key it was redirected from.
 */
const answers = ({ lookup, providerId, url }: IssueReference, issue: ProviderIssue): boolean =>
  url === undefined
    ? [issue.identifier, issue.redirectedFrom].some((key) => key?.toUpperCase() === lookup.identifier)
    : itemAnswersLink(providerId, url, issue)
