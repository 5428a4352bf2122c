/*
 * Asks agents for their models, modes and options, and judges from stored records and past
 * attempts when to ask again. A probe waits its turn in a queue keyed by agent, checks the
 * sign-in, reads a short-lived session and merges the result into the records. Each slot has one
 * memory object that probes write and the questions read. What it remembers is tied to the
 * circumstances of that time, so a verdict such as "signed out" lapses by itself once the program
 * or login differs.
 */
import { isRecent } from '#common/schedules/recent.ts'
import { catalogKeyOf } from '#common/agents/capabilities.ts'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { isSameStamp } from '../discovery/program-lookup.ts'
import { AdapterAuthRequiredError } from '../launch-errors.ts'
import { keepsAccountCatalogs, type CapabilityRecords } from './capability-records.ts'
import type { AgentScope, CatalogueGround } from './catalogue-ground.ts'
import { emptyRecord, mergeProbe } from './merge-catalogs.ts'
import { readModels } from './read-models.ts'
import { areSameCircumstances, isNeverProbed, slotOf, type Circumstances, type Validity } from './validity.ts'

/** Asks agents for their modes, models and options, and knows when that is due. */
export interface ModelProbes {
  /**
   * Asks the agent. Whoever asks meanwhile gets the same answer, and the probes of one agent take turns. Fails when the
   * agent does.
   */
  probe(scope: AgentScope): Promise<void>
  /**
   * Undefined when nothing is due, and also while no program is found, the account is signed out,
   * or the last attempt under the same circumstances is under five minutes old.
   */
  reprobeReason(scope: AgentScope): { reason: string; binaryPath: string | null } | undefined
  isModelListMissing(scope: AgentScope): boolean
  isSignedOut(scope: AgentScope): boolean
  /** Whether a probe ended a moment ago, and nothing has changed since. */
  isInBackOff(scope: AgentScope): boolean
}

/**
 * Held in this process only, per slot. Each remembered circumstance is compared with the current
 * one when read, so stale entries need no clearing.
 */
interface ProbeMemory {
  running?: { asked: Circumstances; done: Promise<void> }
  lastAttempt?: Circumstances & { at: number }
  signedOutUnder?: Circumstances
  /**
   * The program and login that have answered. Remembered here for an agent without a model option, which has no
   * catalogue that would tell.
   */
  answeredUnder?: Circumstances
}

/**
 * Two limits on one timestamp: two minutes after an attempt the back-off is over, but
 * `reprobeReason` stays silent for three more.
 */
const minReprobeIntervalMs = 5 * 60_000
const probeBackOffMs = 60_000
const stalenessAgeMs = 24 * 3_600_000
/**
 * How often a probe is begun again because the program or its login has changed meanwhile. Some programs rewrite these
 * whenever they start.
 */
const maxRestarts = 2

export function createModelProbes(
  ground: CatalogueGround,
  validity: Validity,
  records: CapabilityRecords,
): ModelProbes {
  const { db, logger, getAdapterMap, accounts, signIns, preflight, probes, now } = ground
  const turns = createKeyedQueue()
  const memories = new Map<string, ProbeMemory>()

  // Creates the entry on first use and hands out the same object from then on, so callers may
  // change it in place.
  const memoryOf = (scope: AgentScope) =>
    memories.get(slotOf(scope)) ?? memories.set(slotOf(scope), {}).get(slotOf(scope))!
  const holds = (scope: AgentScope, then: Circumstances | undefined) =>
    then !== undefined && areSameCircumstances(then, validity.circumstancesOf(scope))
  const isSignedOut = (scope: AgentScope) => holds(scope, memoryOf(scope).signedOutUnder)
  const ownCatalog = ({ adapter, account }: AgentScope) =>
    records.stored(adapter.id)?.accountCatalogs[catalogKeyOf(account)]

  // An attempt under another program or login does not count, so a change lets the agent be asked
  // again at once.
  function wasAttemptedWithin(scope: AgentScope, ms: number): boolean {
    const { lastAttempt } = memoryOf(scope)
    return lastAttempt !== undefined && now() - lastAttempt.at < ms && holds(scope, lastAttempt)
  }

  // A failure other than a refused sign-in gives 'unknown', which does not stop the probe: the
  // session itself then shows whether the agent answers.
  async function checkSignIn(scope: AgentScope): Promise<'signed-in' | 'signed-out' | 'unknown'> {
    const { adapter, account } = scope
    if (!adapter.checkAuthenticated) return 'signed-in'
    try {
      await accounts.awaitReady(adapter.id, account)
      await preflight.preflightAdapterAuth(adapter, (id) => signIns.advertisedMethods(id), logger, {
        bypassCache: true,
        cacheKey: slotOf(scope),
        accountId: account,
        extraEnv: accounts.spawnEnv(adapter.id, account),
      })
      return 'signed-in'
    } catch (err) {
      if (err instanceof AdapterAuthRequiredError) return 'signed-out'
      logger.warn('capability probe: sign-in check failed', { adapterId: adapter.id, err })
      return 'unknown'
    }
  }

  function noteSignedOut(scope: AgentScope): void {
    const fields = { adapterId: scope.adapter.id, isDefaultScope: scope.account === null }
    logger.info('capability probe: account signed out, keeping its model list', fields)
    memoryOf(scope).signedOutUnder = validity.circumstancesOf(scope)
  }

  /** Runs one probe. False when the program or the login changed meanwhile, so that the outcome says nothing. */
  async function run(scope: AgentScope, asked: Circumstances): Promise<boolean> {
    const { adapter, account } = scope
    const memory = memoryOf(scope)
    // The turn may have come long after `asked` was taken, since other accounts of the agent share
    // the queue.
    if (!validity.stillHolds(scope, asked)) return false
    // True ends the matter without a restart, though nothing was learned.
    if (asked.stamp.path === null || validity.isProbingBlocked(adapter)) return true
    let probed = emptyRecord(adapter.id, new Date().toISOString())
    let under = asked
    // An agent that is never probed starts no session; the empty record is merged in its place.
    if (!isNeverProbed(adapter)) {
      const signIn = await checkSignIn(scope)
      if (!validity.stillHolds(scope, asked)) return false
      if (signIn === 'signed-out') {
        signIns.recordNeedsSignIn(slotOf(scope))
        noteSignedOut(scope)
        return true
      }
      // Also reached on 'unknown', so an unclear check drops the earlier sign-out. Only a check
      // that really took place is reported as signed in, on the next line.
      delete memory.signedOutUnder
      if (signIn === 'signed-in' && adapter.checkAuthenticated) signIns.recordSignedIn(slotOf(scope))
      // Our own report may have moved the epoch.
      under = validity.circumstancesOf(scope)
      try {
        probed = await probes.run({ adapter, accountId: account, label: 'probe' }, async (session, initialize) => {
          await initialize()
          return readModels(session, adapter, logger)
        })
      } catch (err) {
        // A refused sign-in is an outcome and keeps the stored list. Other errors reject the probe
        // for whoever waits on it, and no restart follows.
        if (!(err instanceof AdapterAuthRequiredError) || db.isClosed()) throw err
        noteSignedOut(scope)
        return true
      }
      // Compared with `under`, not `asked`: after the report above, `asked` could differ through
      // our own doing and force a needless restart.
      if (!validity.stillHolds(scope, under)) return false
    }
    records.save(adapter, mergeProbe(records.stored(adapter.id), probed, { ...under, account }))
    memory.answeredUnder = under
    return true
  }

  // With `maxRestarts` at 2 the calls carry 0, 1 and 2, so one request leads to three runs at
  // most.
  function probe(scope: AgentScope, restarts = 0): Promise<void> {
    const memory = memoryOf(scope)
    const asked = validity.circumstancesOf(scope)
    // Only the program is compared. A caller with a new login joins the running probe, which
    // notices the change itself and begins again.
    if (memory.running && isSameStamp(memory.running.asked.stamp, asked.stamp)) return memory.running.done

    const done: Promise<void> = turns
      .run(scope.adapter.id, () => run(scope, asked))
      .finally(() => {
        // A probe for another program may have taken the place meanwhile. Its entry must stay, and
        // this older one must not be noted as the last attempt.
        if (memory.running?.done !== done) return
        delete memory.running
        // A blocked probe leaves no attempt behind, so neither interval delays the next one once
        // probing is allowed.
        if (db.isClosed() || validity.isProbingBlocked(scope.adapter)) return
        // The epoch as it is now, since the probe itself reports a sign-out; the program as it was tried.
        memory.lastAttempt = { ...validity.circumstancesOf(scope), stamp: asked.stamp, at: now() }
      })
      .then((isSettled) => {
        // The adapter is looked up again because the map may hold a newer one; if it is gone, the
        // probe ends quietly.
        const adapter = isSettled || db.isClosed() ? undefined : getAdapterMap().get(scope.adapter.id)
        if (!adapter || validity.isAccountGone(scope) || restarts === maxRestarts) return undefined
        // The step above has removed this probe's own entry, so one found here is newer. Waiting
        // for its own promise would never end.
        return memory.running?.done ?? probe({ ...scope, adapter }, restarts + 1)
      })
    memory.running = { asked, done }
    return done
  }

  // The first reason that applies wins. Undefined means that the list can stay as it is.
  function reasonOf(scope: AgentScope, { stamp, identityHash }: Circumstances): string | undefined {
    const catalog = ownCatalog(scope)
    // The catalogue of the account tells which program filled it; without one, the last answer in
    // memory stands in.
    const probedWith = catalog
      ? { path: catalog.binaryPath, identity: catalog.binaryIdentity }
      : memoryOf(scope).answeredUnder?.stamp
    // A missing recorded identity is no proof of another file. It passes here and becomes the last
    // reason below.
    const isOtherFile = probedWith?.identity && probedWith.identity !== stamp.identity
    if (probedWith && (probedWith.path !== stamp.path || isOtherFile)) return 'resolved binary changed'
    if (catalog && catalog.identityHash !== identityHash) return 'login identity changed'
    if (catalog?.source === 'session' && scope.adapter.probesEachModel) return 'only sessions told of the models'
    // Without a catalogue of its own, the account is judged by the age of the agent's whole
    // record.
    const updatedAt = Date.parse((catalog ?? records.stored(scope.adapter.id))?.lastUpdatedAt ?? '')
    if (!isRecent(updatedAt, stalenessAgeMs)) return 'list outlived its staleness age'
    return probedWith?.identity ? undefined : 'no recorded binary identity'
  }

  return {
    probe: (scope) => probe(scope),
    isSignedOut,
    isInBackOff: (scope) => !memoryOf(scope).running && wasAttemptedWithin(scope, probeBackOffMs),
    isModelListMissing(scope) {
      if (!keepsAccountCatalogs(scope.adapter)) return false
      const catalog = ownCatalog(scope)
      // An agent that answered under the present circumstances and still has no catalogue has no
      // list to give, so it is not asked forever.
      if (!catalog) return !holds(scope, memoryOf(scope).answeredUnder)
      // A catalogue from another login still counts as a list, except for agents that require
      // their own.
      return scope.adapter.requiresOwnCatalog === true && catalog.identityHash !== validity.identityHashOf(scope)
    },
    reprobeReason(scope) {
      const current = validity.circumstancesOf(scope)
      const binaryPath = current.stamp.path
      if (binaryPath === null || isSignedOut(scope) || wasAttemptedWithin(scope, minReprobeIntervalMs)) return undefined
      const reason = reasonOf(scope, current)
      return reason === undefined ? undefined : { reason, binaryPath }
    },
  }
}
