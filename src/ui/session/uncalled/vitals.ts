import {
  notifyManager,
  type FetchQueryOptions,
  type QueryClient,
  type QueryFunction,
  type QueryState,
} from '@tanstack/react-query'
import { useMemo, useSyncExternalStore } from 'react'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { AdapterAuthStatus } from '#common/agents/sign-in.ts'
import type { MergedUsage, RateLimitReading, UsageResult, UsageSnapshot } from '#common/agents/usage.ts'
import { recordOf } from '#common/json/read.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { settings } from '#contract/settings/values.ts'
import type { CacheKey } from '#ui/foundation/cache/key-family.ts'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { findSettingText, parseSettingText, type StoredSetting } from '#ui/foundation/settings/app-settings.ts'
import { mergeUsageSnapshots, usageFreshness, usageFromRateLimits } from '#ui/work/usage/freshness.ts'

/** For views of the usage of a session or an account. */

/**
 * Where the limits come from. `live`: the session reports them itself. `cached`: the last known snapshot, however old.
 */
export type VitalsMode = 'live' | 'cached' | 'fetched'

interface VitalsReadings {
  adapterId: string
  /** The back end's snapshot. */
  snapshot?: UsageSnapshot | null | undefined
  mode: VitalsMode
  sessionRateLimits?: readonly RateLimitReading[] | null
  /** In milliseconds. */
  sessionObservedAt?: number
  nowMs: number
}

export interface SessionVitals {
  sessionSnapshot: UsageSnapshot | undefined
  /** The reading is old and there is no newer one, so it is shown faded. */
  ghosted: boolean
  hasUsableSnapshot: boolean
  resolved: MergedUsage | null
}

/** Chooses the best reading of an account's usage: a running session's is newer than the last snapshot. */
export function resolveSessionVitals(readings: VitalsReadings): SessionVitals {
  const { adapterId, snapshot = null, mode, sessionRateLimits, sessionObservedAt, nowMs } = readings
  const freshness = usageFreshness(snapshot, nowMs, mode === 'cached' ? Infinity : undefined)
  const sessionSnapshot =
    mode === 'live' ? usageFromRateLimits(adapterId, sessionRateLimits, sessionObservedAt) : undefined
  const isOlder =
    snapshot !== null &&
    sessionSnapshot !== undefined &&
    sessionSnapshot.fetchedAt > 0 &&
    sessionSnapshot.fetchedAt < snapshot.fetchedAt
  const ghosted = freshness === 'stale' && (!sessionSnapshot || isOlder)
  const hasUsableSnapshot = freshness === 'fresh' || ghosted
  return {
    sessionSnapshot,
    ghosted,
    hasUsableSnapshot,
    resolved: mergeUsageSnapshots(hasUsableSnapshot ? snapshot : null, sessionSnapshot ?? null),
  }
}

export interface VitalsParameters {
  adapterId: string
  accountId: string | null
  source: { mode: Exclude<VitalsMode, 'live'> } | { mode: 'live'; sessionId: string; taskId?: string | undefined }
}

/** The queries on which a session's or account's vitals depend. */
function vitalsKeys({ adapterId, accountId, source }: VitalsParameters) {
  return {
    settings: queryKeys.settings(),
    role: queryKeys.connectionRole(),
    adapters: queryKeys.agentAdapters(),
    capabilities: queryKeys.adapterCapabilities(adapterId),
    accounts: queryKeys.claudeAccounts(),
    auth: queryKeys.adapterAuthStatus(adapterId, accountId),
    env: queryKeys.adapterAuthEnvNames(adapterId, accountId),
    usage: queryKeys.agentUsage(adapterId, accountId),
    ...(source.mode === 'live' && {
      roster: queryKeys.agentSessions(),
      task: queryKeys.taskSessions(source.taskId ?? ''),
      vitals: queryKeys.sessionVitals(source.sessionId),
    }),
  }
}

type State<Data> = QueryState<Data> | undefined

export function collectVitalsStates(queryClient: QueryClient, parameters: VitalsParameters) {
  const { source } = parameters
  const { roster, task, vitals, ...keys } = vitalsKeys(parameters)
  const stateOf = <Data>(key: CacheKey) => queryClient.getQueryState<Data>(key)
  const sessionIn = (key: CacheKey | undefined): State<SessionRecord> => {
    const state = key && stateOf<SessionRecord[]>(key)
    const data = source.mode === 'live' ? state?.data?.find(({ id }) => id === source.sessionId) : undefined
    return state && ({ ...state, data } as QueryState<SessionRecord>)
  }
  return {
    settings: stateOf<StoredSetting[]>(keys.settings),
    role: stateOf(keys.role),
    adapters: stateOf<AgentListEntry[]>(keys.adapters),
    capabilities: stateOf(keys.capabilities),
    accounts: stateOf(keys.accounts),
    auth: stateOf<AdapterAuthStatus>(keys.auth),
    env: stateOf(keys.env),
    usage: stateOf<UsageResult>(keys.usage),
    ...(source.mode === 'live' && {
      roster: sessionIn(roster),
      task: sessionIn(task),
      sessionUsage: vitals && recordOf(queryClient.getQueryData(vitals))?.usage,
    }),
  }
}
export type VitalsStates = ReturnType<typeof collectVitalsStates>

/**
 * The queries that have to be read first. `capability` is among them only when the list of agents doesn't answer it.
 */
export function vitalsQueries(states: VitalsStates, parameters: VitalsParameters) {
  const keys = vitalsKeys(parameters)
  const read = (name: 'settings' | 'role' | 'adapters' | 'accounts' | 'capabilities') => ({
    queryKey: keys[name],
    state: states[name],
  })
  const agent = states.adapters?.data?.find(({ id }) => id === parameters.adapterId)
  const isOpen = (agent as Partial<AgentListEntry> | undefined)?.supportsUsage === undefined
  return {
    base: [read('settings'), read('role'), read('adapters'), read('accounts')],
    ...(isOpen && { capability: read('capabilities') }),
  }
}

/** What a view of vitals shows. */
export type VitalsKind =
  | 'offline'
  | 'loading'
  | 'unsupported'
  | 'checks-off'
  | 'signed-out'
  | 'failed'
  | 'ghosted'
  | 'usage'

interface VitalsGate {
  /** The back end can be reached. */
  canRead: boolean
}

export function vitalsKindOf(
  states: VitalsStates,
  { adapterId, source }: VitalsParameters,
  { canRead }: VitalsGate,
  nowMs: number,
): VitalsKind {
  const { adapters, auth, settings: stored, usage } = states
  const agent = adapters?.data?.find(({ id }) => id === adapterId)
  if (agent && !agent.supportsUsage) return 'unsupported'
  const key = settings['agents.token-usage'].key
  if (stored?.data && parseSettingText(key, findSettingText(stored.data, key)) === false) return 'checks-off'
  if (auth?.data?.authenticated === false) return 'signed-out'
  const { snapshot, error } = usage?.data ?? {}
  const session = states.roster?.data ?? states.task?.data
  const { rateLimits } = session?.observed ?? {}
  const known = resolveSessionVitals({
    adapterId,
    snapshot,
    mode: source.mode,
    ...(rateLimits && { sessionRateLimits: rateLimits }),
    nowMs,
  })
  if (known.resolved) return known.ghosted ? 'ghosted' : 'usage'
  if (error ?? usage?.error) return 'failed'
  return canRead ? 'loading' : 'offline'
}

/** The kind for a view of vitals. The component renders again only when it changes. */
export function useVitalsKind(
  queryClient: QueryClient,
  parameters: VitalsParameters,
  gate: VitalsGate,
  readNow: () => number,
): VitalsKind {
  const text = JSON.stringify(vitalsKeys(parameters))
  const subscribe = useMemo(() => {
    const watched = new Set(
      Object.values(JSON.parse(text) as Record<string, CacheKey>).map(
        (queryKey) => queryClient.defaultQueryOptions({ queryKey }).queryHash,
      ),
    )
    const kinds = new Set(['updated', 'added', 'removed'])
    return (listener: () => void) => {
      // A read may begin while another component renders.
      const notify = notifyManager.batchCalls(listener)
      return queryClient.getQueryCache().subscribe(({ type, query }) => {
        if (kinds.has(type) && watched.has(query.queryHash)) notify()
      })
    }
  }, [queryClient, text])
  return useSyncExternalStore(subscribe, () =>
    vitalsKindOf(collectVitalsStates(queryClient, parameters), parameters, gate, readNow()),
  )
}

/**
 * Reads a query again, whatever the cache has. Answers true only when the answer came, was accepted, and is still
 * wanted.
 */
export async function fetchAndValidateQuery<Data>(
  queryClient: QueryClient,
  options: FetchQueryOptions<Data>,
  validate: (data: Data) => boolean,
): Promise<boolean> {
  const { queryFn, queryKey } = options
  if (typeof queryFn !== 'function') return false
  await cancelRead(queryClient, queryKey)

  let signal: AbortSignal | undefined
  let isAccepted = false
  const validated: QueryFunction<Data> = async (context) => {
    ;({ signal } = context)
    const data = await queryFn(context)
    isAccepted = validate(data)
    return data
  }
  try {
    await queryClient.fetchQuery({ ...options, queryFn: validated, staleTime: 0, retry: false })
  } catch {
    isAccepted = false
  }
  // The query keeps the function of its last read, and later reads must not call `validate`.
  const query = queryClient.getQueryCache().find<Data>({ queryKey, exact: true })
  if (query?.options.queryFn === validated) query.setOptions({ ...query.options, queryFn })
  return isAccepted && !signal?.aborted
}
