import { CancelledError, queryOptions, type QueryClient } from '@tanstack/react-query'
import { isRecord } from '#common/json/read.ts'
import { queryKeys } from '../cache/query-keys.ts'
import type { BackendClient } from '../client/backend-client.ts'
import { isMethodNotOffered, isOwnerOnly } from '../client/errors.ts'

/** What the last read or announcement of one source said. */
export interface SourceWarnings {
  source: string
  warnings: readonly unknown[]
}

export interface ProviderWarnings {
  sources: readonly SourceWarnings[]
  warnings: readonly unknown[]
}

interface WarningsState {
  /** Counts announcements. */
  sequence: number
  /** The newest of each source that an answer may not know of yet. */
  pending: Map<string, { sequence: number; warnings: readonly unknown[] }>
}

const states = new WeakMap<QueryClient, WarningsState>()

function stateOf(queryClient: QueryClient): WarningsState {
  const state = states.get(queryClient) ?? { sequence: 0, pending: new Map() }
  states.set(queryClient, state)
  return state
}

/** Somebody else is signed in: what is known, and what is being read, belongs to the one before. */
export const forgetProviderWarnings = (queryClient: QueryClient): void => void states.delete(queryClient)

/** Takes an announcement in, which may overtake a read that is under way. */
export function observeProviderWarnings(queryClient: QueryClient, announced: unknown): void {
  if (!isRecord(announced) || typeof announced.source !== 'string' || !Array.isArray(announced.warnings)) return
  const state = stateOf(queryClient)
  state.pending.set(announced.source, { sequence: ++state.sequence, warnings: announced.warnings })
  queryClient.setQueryData<ProviderWarnings>(
    queryKeys.providerWarnings(),
    (known) => known && mergePending(known, state, state.sequence - 1),
  )
}

export const providerWarningsQuery = (provider: BackendClient['provider'], queryClient: QueryClient) =>
  queryOptions({
    queryKey: queryKeys.providerWarnings(),
    queryFn: ({ signal }) => readWarnings(provider, queryClient, signal),
    gcTime: Infinity,
    staleTime: 0,
    refetchOnMount: 'always',
    refetchOnReconnect: 'always',
  })

async function readWarnings(
  provider: BackendClient['provider'],
  queryClient: QueryClient,
  signal: AbortSignal,
): Promise<ProviderWarnings> {
  const state = stateOf(queryClient)
  const start = state.sequence
  const answer = (await provider.listObservedProviderWarnings().catch((err: unknown) => {
    if (isMethodNotOffered(err) || isOwnerOnly(err)) return null
    throw err
  })) as ProviderWarnings | null
  if (signal.aborted || stateOf(queryClient) !== state) throw new CancelledError({ silent: true })

  if (!answer) return mergePending({ sources: [], warnings: [] }, state, -1)
  if (state.sequence === start) {
    state.pending.clear()
    return answer
  }
  const merged = mergePending(answer, state, start)
  for (const { source, warnings } of answer.sources) {
    if ((state.pending.get(source)?.sequence ?? 0) <= start) state.pending.set(source, { sequence: start, warnings })
  }
  return merged
}

/** Puts what was announced after `since` in the place of what the answer says of the same sources. */
function mergePending(answer: ProviderWarnings, { pending }: WarningsState, since: number): ProviderWarnings {
  const newer = [...pending].filter(([, { sequence }]) => sequence > since)
  const sources = [
    ...answer.sources.filter(({ source }) => !newer.some(([name]) => name === source)),
    ...newer.map(([source, { warnings }]) => ({ source, warnings })),
  ]
  return { sources, warnings: sources.flatMap(({ warnings }) => warnings) }
}
