import { notifyManager, type Query, type QueryClient } from '@tanstack/react-query'
import {
  EventCatalog,
  eventNames,
  isEventName,
  type EventName,
  type EventSpec,
  type RecoveryFamily,
  type RecoveryOperation,
} from '#contract/events.ts'
import { repeatRead } from '../cache/query-client.ts'
import { recoveryFamilies } from '../cache/query-keys.ts'

export interface FamilyRecovery {
  family: RecoveryFamily
  operation: RecoveryOperation
}

export type LostEvents = readonly string[] | 'all'

const strength: Record<RecoveryOperation, number> = { 'refetch-active': 0, 'refetch-refused': 1, 'refetch-all': 2 }

/** When anything may be missing, these are read at once because people act on them; other reads in use follow. */
const alwaysRefetched: readonly RecoveryFamily[] = ['reviewItems', 'taskContext', 'gitStatus', 'worktreeSignals']

/** What brings a page back in step that missed these events: each family once, by the strongest of its operations. */
export function collectDroppedEventRecovery(events: LostEvents): FamilyRecovery[] {
  const operations = new Map<RecoveryFamily, RecoveryOperation>()
  for (const name of events === 'all' ? eventNames : events.filter(isEventName)) {
    for (const { family, operation } of recoveryOf(name)) {
      const known = operations.get(family)
      if (known === undefined || strength[known] < strength[operation]) operations.set(family, operation)
    }
  }
  if (events === 'all') {
    for (const [family, operation] of operations) {
      if (operation === 'refetch-active' && !alwaysRefetched.includes(family)) operations.delete(family)
    }
    for (const family of alwaysRefetched) if (!operations.has(family)) operations.set(family, 'refetch-active')
  }
  return [...operations].map(([family, operation]) => ({ family, operation }))
}

export function recoveryOf(name: EventName): FamilyRecovery[] {
  const spec: EventSpec = EventCatalog[name]
  if (spec.class !== 'state' || !spec.droppable) return []
  return spec.droppable.recovery.map(({ queryKey, operation }) => ({ family: queryKey as RecoveryFamily, operation }))
}

/** Reads a family again; `isMeant` leaves some of its reads alone. */
export function recoverFamily(
  queryClient: QueryClient,
  { family, operation }: FamilyRecovery,
  isMeant: (query: Query) => boolean = () => true,
): void {
  const { match } = recoveryFamilies[family]
  const predicate = (query: Query) =>
    match(query.queryKey) && isMeant(query) && (operation !== 'refetch-refused' || wasRefused(query))
  const found = queryClient.getQueryCache().findAll({ predicate })
  notifyManager.batch(() => {
    for (const query of found) {
      // What was only ever written by hand has nothing to be read with.
      const isReadable = query.isActive() || (operation === 'refetch-all' && query.options.queryFn !== undefined)
      if (isReadable) void repeatRead(query)
      else query.invalidate()
    }
  })
}

const wasRefused = ({ state }: Query) => state.status === 'error' || state.data === null
