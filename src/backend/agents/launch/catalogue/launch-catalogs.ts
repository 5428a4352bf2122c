/*
 * Caches the launch catalogue of each agent and account, in memory and in the database. A refresh
 * drops an entry whose program or login has changed, probes if a new reading is due, and joins a
 * probe that already runs for the same origin. A result is kept only if the circumstances from
 * before the probe still hold. Lookups start no probe; they answer from the cache, if need be with
 * another account's entry.
 */
import { isRecent } from '#common/schedules/recent.ts'
import { isDeepStrictEqual } from 'node:util'
import type { AgentAdapterId } from '#backend/agents/adapters/agent-adapter.ts'
import { readLaunchCatalog, type LaunchCatalog } from '#backend/storage/tables/launch-catalogs.ts'
import { accountSlotOf } from '../accounts.ts'
import type { AgentScope, CatalogueGround } from './catalogue-ground.ts'
import { slotOf, type Validity } from './validity.ts'

/** The models and efforts that some agents' programs list without a conversation. */
export interface LaunchCatalogs {
  /** The account's catalogue, else one of another account with the same program. */
  find(scope: AgentScope): { catalog: LaunchCatalog; isSubstitute: boolean } | undefined
  /** Reads the catalogue again if that is due. True when it has changed. */
  refresh(scope: AgentScope): Promise<boolean>
  /** A number that rises whenever a catalogue is added, replaced or dropped. */
  generation(): number
}

/**
 * What a catalogue was read from. `binaryIdentity` names the program's file and, behind a `#`, the login where the
 * agent tells one.
 */
interface Origin {
  binaryPath: string
  binaryIdentity: string
}

interface LaunchCatalogEntry extends Origin {
  adapterId: AgentAdapterId
  catalog: LaunchCatalog
  probedAt: number
}

const failureBackOffMs = 5 * 60_000

/**
 * Two missing origins don't count as the same, so without a known one the answer is false.
 */
const isSameOrigin = <T extends Origin>(known: T | undefined, origin: Origin | undefined): boolean =>
  known !== undefined && known.binaryPath === origin?.binaryPath && known.binaryIdentity === origin.binaryIdentity

export function createLaunchCatalogs(
  { db, logger, accounts, accountEnv, now }: CatalogueGround,
  validity: Validity,
): LaunchCatalogs {
  let loaded: Map<string, LaunchCatalogEntry> | undefined
  const failures = new Map<string, Origin & { at: number; epoch: number }>()
  const running = new Map<string, Origin & { done: Promise<boolean> }>()
  let generation = 0

  // Reads the database on first use; from then on the map is what lookups see.
  const entries = () =>
    (loaded ??= new Map(db.getLaunchCatalogs().map((row) => [accountSlotOf(row.adapterId, row.account), row])))

  /**
   * What an account's catalogue would be read from. Undefined without a program, or with a login that cannot be read.
   */
  function originOf(scope: AgentScope): Origin | undefined {
    const { path: binaryPath, identity } = validity.stampOf(scope.adapter)
    if (binaryPath === null) return undefined
    // Where the agent's catalogue depends on the login, program identity `x` and login `y` give
    // `x#y`; otherwise it is just `x`.
    if (!scope.adapter.launchCatalogIdentity) return { binaryPath, binaryIdentity: identity }
    const login = validity.identityHashOf(scope)
    return login === null ? undefined : { binaryPath, binaryIdentity: `${identity}#${login}` }
  }

  // Doesn't reject: an error becomes null, which the caller books as a failure.
  async function probe({ adapter, account }: AgentScope, binaryPath: string): Promise<LaunchCatalog | null> {
    try {
      await accounts.awaitReady(adapter.id, account)
      const env = accountEnv(adapter.id, account)
      return readLaunchCatalog(
        await adapter.probeLaunchCatalog!({ binaryPath, env, logger: logger.child(`launch-catalog:${adapter.id}`) }),
      )
    } catch (err) {
      logger.warn('launch catalog probe failed', { adapterId: adapter.id, err })
      return null
    }
  }

  function keep(scope: AgentScope, entry: LaunchCatalogEntry): void {
    entries().set(slotOf(scope), entry)
    failures.delete(slotOf(scope))
    generation++
    // The map is already updated, so if the write fails, the catalogue still serves until the
    // process ends.
    try {
      db.saveLaunchCatalog({ ...entry, account: scope.account })
    } catch (err) {
      logger.warn('launch catalog could not be kept', { adapterId: entry.adapterId, err })
    }
  }

  function read(scope: AgentScope, origin: Origin): Promise<boolean> {
    const slot = slotOf(scope)
    const then = validity.circumstancesOf(scope)
    const before = entries().get(slot)?.catalog
    const done: Promise<boolean> = probe(scope, origin.binaryPath).then((catalog) => {
      // A read for another origin may have taken the slot meanwhile. This one must then neither
      // store its result nor remove the newer read from `running`.
      if (running.get(slot)?.done !== done) return false
      running.delete(slot)
      // The program or login changed during the probe. No failure is noted, so the next refresh
      // may probe at once.
      if (!validity.stillHolds(scope, then)) return false
      // `probedAt` is wall-clock time, because it is stored and compared after a restart. A
      // failure stays in memory and uses the clock that never goes back.
      if (catalog) keep(scope, { ...origin, adapterId: scope.adapter.id, catalog, probedAt: Date.now() })
      else failures.set(slot, { ...origin, at: now(), epoch: then.epoch })
      // An equal catalogue renews the entry and its time, but isn't reported as a change.
      return catalog !== null && !isDeepStrictEqual(catalog, before)
    })
    running.set(slot, { ...origin, done })
    return done
  }

  function isDue(scope: AgentScope, origin: Origin): boolean {
    const [entry, failure] = [entries().get(slotOf(scope)), failures.get(slotOf(scope))]
    // Without a time limit from the adapter, an entry doesn't age; it goes only when its origin
    // changes.
    if (entry && isRecent(entry.probedAt, scope.adapter.launchCatalogTtlMs ?? Infinity)) return false
    // A failure with another program or login says nothing about this one, so there is no
    // back-off.
    if (!failure || !isSameOrigin(failure, origin)) return true
    // Most programs list nothing until somebody is signed in.
    return now() - failure.at >= failureBackOffMs || failure.epoch !== validity.circumstancesOf(scope).epoch
  }

  return {
    generation: () => generation,
    find(scope) {
      const own = entries().get(slotOf(scope))
      // An own entry with an outdated origin isn't returned, even before a refresh has dropped it.
      if (own && isSameOrigin(own, originOf(scope))) return { catalog: own.catalog, isSubstitute: false }
      const { path, identity } = validity.stampOf(scope.adapter)
      // Compares only the part before `#`: an entry from `x#a` can stand in for an account with
      // `x#b`, as the same program listed it.
      const other = [...entries().values()].find(
        (entry) =>
          entry !== own &&
          entry.adapterId === scope.adapter.id &&
          entry.binaryPath === path &&
          entry.binaryIdentity.split('#')[0] === identity,
      )
      return other && { catalog: other.catalog, isSubstitute: true }
    },
    async refresh(scope) {
      const { adapter, account } = scope
      if (!adapter.probeLaunchCatalog || validity.stampOf(adapter).path === null) return false
      const slot = slotOf(scope)
      const origin = originOf(scope)
      // `delete` is true only if there was an entry, so a first refresh doesn't report a drop. An
      // unreadable login has no origin and drops the entry as well.
      const isDropped = !isSameOrigin(entries().get(slot), origin) && entries().delete(slot)
      if (isDropped) {
        generation++
        db.deleteLaunchCatalog(adapter.id, account)
      }
      if (!origin || !isDue(scope, origin) || validity.isProbingBlocked(adapter)) return isDropped
      const shared = running.get(slot)
      // A running read for another origin isn't awaited; the new read takes its place in
      // `running`, and the old one then discards its result.
      if (!isSameOrigin(shared, origin)) return (await read(scope, origin)) || isDropped
      // Whoever began the read tells of it.
      await shared!.done
      return isDropped
    },
  }
}
