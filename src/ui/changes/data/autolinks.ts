/*
 * Finds the issue links in branch names and messages by asking the backend. Texts are packed into
 * batches of bounded size, sent one after the other, and the answers are put back where each text
 * stood in the input. A hook decides whether asking is worthwhile and caches the result. A single
 * branch name goes through a batcher that is shared for each client, while longer lists and
 * messages are sent directly.
 */
import { useQuery } from '@tanstack/react-query'
import { hasAccess } from '#common/account/auth-state.ts'
import type { Autolink, AutolinkRequest } from '#common/providers/item-texts.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { createRequestBatcher, type RequestBatcher } from '#ui/foundation/client/request-batcher.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import { useAuthState } from '#ui/shell/gate/auth-state.ts'

export interface AutolinkInput {
  kind: 'branch' | 'message'
  texts: readonly string[]
}

/** Each list has one entry for each text. */
export interface Autolinks {
  links: Autolink[][]
  /** Whether each text is too long to be looked through. */
  unavailable: boolean[]
  /** Whether each text may have more links than are listed. */
  limited: boolean[]
  /**
   * Set when at least one request failed or answered with the wrong number of entries; the links
   * that were found are kept beside it.
   */
  fetchFailed?: true
}

const maxTextLength = 64_000
const maxTexts = 1000
const maxBatchLength = 1_000_000
const maxBranchesPerRequest = 200
/**
 * Serves as both the stale time and the refetch interval, so a result in use is asked for again
 * every five minutes.
 */
const freshMs = 5 * 60_000

interface AutolinkBatch {
  request: AutolinkRequest
  /** Where the texts stand in the input. */
  indices: number[]
}

/**
 * Empty texts and those that are too long go into no batch, so `indices` is needed to lead answers
 * back: `['', 'a', 'b']` gives one batch with the texts `['a', 'b']` and the indices `[1, 2]`.
 */
export function batchAutolinkTexts({ kind, texts }: AutolinkInput): {
  batches: AutolinkBatch[]
  unavailable: boolean[]
} {
  const batches: AutolinkBatch[] = []
  let length = 0
  for (const [index, text] of texts.entries()) {
    if (text === '' || text.length > maxTextLength) continue
    let batch = batches.at(-1)
    // `length` counts only the batch being filled. Fifteen texts of 64,000 characters make
    // 960,000; a sixteenth would pass the million, so it opens the next batch. A single text
    // always fits into an empty one.
    if (!batch || batch.indices.length === maxTexts || length + text.length > maxBatchLength) {
      batches.push((batch = { request: { kind, texts: [] }, indices: [] }))
      length = 0
    }
    batch.request.texts.push(text)
    batch.indices.push(index)
    length += text.length
  }
  return { batches, unavailable: texts.map((text) => text.length > maxTextLength) }
}

type AutolinkClient = { provider: Pick<BackendClient['provider'], 'resolveProviderAutolinks'> }

/** One request after the other, so that a long history doesn't take the place of everything else. */
export async function resolveAutolinks(
  { provider }: AutolinkClient,
  input: AutolinkInput,
  signal?: AbortSignal,
): Promise<Autolinks> {
  const { batches, unavailable } = batchAutolinkTexts(input)
  // Starts with an entry for every text, as those in no batch never get an answer. Texts that are
  // too long thus keep `unavailable: true`, and empty ones simply have no links.
  const found: Autolinks = { links: input.texts.map(() => []), unavailable, limited: input.texts.map(() => false) }
  for (const { request, indices } of batches) {
    signal?.throwIfAborted()
    const answer = await withAbortSignal(provider, { signal }).resolveProviderAutolinks(request)
    // An answer that arrives after the abort is dropped, and no further batch is sent.
    signal?.throwIfAborted()
    for (const [place, index] of indices.entries()) {
      // A list that is too short leaves its last texts without links; the check of lengths below
      // then reports the failure.
      found.links[index] = answer.links[place] ?? []
      found.unavailable[index] = answer.unavailable?.[place] ?? false
      found.limited[index] = answer.limited?.[place] ?? false
    }
    if (answer.fetchFailed || answer.links.length !== indices.length) found.fetchFailed = true
  }
  return found
}

/** Names of single branches: rows that appear together ask once. */
export const createBranchAutolinkBatcher = (client: AutolinkClient): RequestBatcher<string, Autolinks> =>
  createRequestBatcher<string, string, Autolinks, Autolinks>({
    keyOf: (branch) => branch,
    toWire: (branch) => branch,
    async send(texts, signal) {
      const { links, unavailable, limited, fetchFailed } = await resolveAutolinks(
        client,
        { kind: 'branch', texts },
        signal,
      )
      // Cuts the common result into one of the same shape for each branch, with lists of one
      // entry. `fetchFailed` belongs to the whole send, so one failed batch marks every branch
      // that was sent along.
      return texts.map((_, index) => ({
        links: [links[index]!],
        unavailable: [unavailable[index]!],
        limited: [limited[index]!],
        ...(fetchFailed && { fetchFailed }),
      }))
    },
    toAnswer: (answer) => answer,
    maxRequests: maxBranchesPerRequest,
    label: 'branch autolink',
  })

/**
 * Rows share a batch only if they share the batcher, so there is one for each client, held weakly.
 */
const batchers = new WeakMap<AutolinkClient, RequestBatcher<string, Autolinks>>()

const linkingProviders: readonly ProviderId[] = ['jira', 'jiraServer']
/** Projects have keys of letters and digits, and issues numbers. */
const holdsIssueKey = (text: string) => /[a-z][a-z\d_]*-\d/i.test(text)

/**
 * Becomes part of the query key, so that links are read anew when connections change. The token
 * ids are sorted because their order alone must not make another key.
 */
const linkingConnections = (providers: readonly ProviderSummary[]) =>
  providers
    .filter(({ id, connected }) => connected && linkingProviders.includes(id))
    .map(({ id, connections }) => [id, connections.map(({ tokenId }) => tokenId).sort()])

/** The issues that branch names or messages speak of. */
export function useIssueAutolinks(input: AutolinkInput) {
  const client = useBackendClient()
  const { data: auth } = useAuthState()
  const { data: providers = [] } = useProvidersQuery()
  const connections = linkingConnections(providers)
  // One text that looks like `ABC-12` is enough to ask about all of them; `fix-typo` is not, since
  // a digit must follow the hyphen.
  const isWanted = auth !== undefined && hasAccess(auth) && connections.length > 0 && input.texts.some(holdsIssueKey)
  // Unwanted inputs are emptied, so that those of one kind share a key instead of each making a
  // cache entry of its own.
  const asked: AutolinkInput = isWanted ? input : { kind: input.kind, texts: [] }
  return useQuery({
    queryKey: queryKeys.providerAutolinks(connections, asked),
    queryFn({ signal }) {
      const [text, ...more] = asked.texts
      // Only a single branch name gains from being batched with other rows; a list already fills
      // requests by itself.
      if (asked.kind !== 'branch' || text === undefined || more.length > 0)
        return resolveAutolinks(client, asked, signal)
      return batchers.getOrInsertComputed(client, createBranchAutolinkBatcher).ask(text, signal)
    },
    enabled: isWanted,
    staleTime: freshMs,
    refetchInterval: freshMs,
  })
}
