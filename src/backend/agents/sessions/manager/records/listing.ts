import type { AdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { SessionStarter } from '#backend/storage/tables/families.ts'
import { once } from '#common/collections/once.ts'
import type { RecordsRoom } from './records-room.ts'

/** What the records of one answer share. Each part is read when the first record asks for it. */
export interface Listing {
  adapterMap: AdapterMap
  starterOf: (id: string) => SessionStarter | undefined
  heldLimitContinues: () => HeldLimitContinues
  /** Whether the session's agent may still run in an Orbiter. */
  hasOrbiterOwner: (id: string) => boolean
}

/** Opens what records share: for those of one session or task, or of all open sessions. */
export function openListing({ db, launching, orbiters }: RecordsRoom, of: 'some' | 'open'): Listing {
  const starters = once(() => db.listOpenSessionStarters())
  const owners = once(() => new Set(orbiters ? db.listRunningOrbiterSessionIds() : []))
  return {
    adapterMap: launching.getAdapterMap(),
    starterOf: (id) => (of === 'some' ? db.getSessionStarter(id) : starters().get(id)),
    heldLimitContinues: once(() => db.listHeldLimitContinues()),
    hasOrbiterOwner: (id) => owners().has(id),
  }
}

/** Limit continuations that wait in queues, by session id. */
export type HeldLimitContinues = ReadonlyMap<string, { releaseAt: number | null }>
