/*
 * Turns proof that an Orbiter has ended into a lasting mark in the ledger. A call reads the
 * record, joins or follows a retirement of the same incarnation that is under way, and otherwise
 * proves the end, claims the ownership, writes the mark and releases the ownership. The ledger can
 * change during each wait, so the record is read again after it, and another incarnation under the
 * same session id ends the attempt with `owner-race`. The retirements under way are kept in
 * memory, per call of `createRetirement`.
 */
import type { OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'
import { endAndRelease } from './end-orbiter.ts'
import { OrbiterHostError } from './errors.ts'
import type { HostContext } from './host-context.ts'
import type { RetireOptions, RetireOutcome } from './orbiter-lifecycle.ts'
import { claimOwner, markStopped, releaseOwner, type OwnedRecord } from './owner-claim.ts'
import { isEndConfirmed, isSpawnPending, isStopped } from './recovery-marks.ts'
import { isExistingEnded } from './termination.ts'

/**
 * `already-stopped` stays inside this module: callers get `absent` or `retired` for it, depending
 * on whether they named an incarnation.
 */
type Retirement = 'retired' | 'running' | 'already-stopped'

interface RetirementInFlight {
  outcome: Promise<Retirement>
  /**
   * The two flags hold what the person had confirmed when this retirement started. They decide
   * whether a later call can share its outcome.
   */
  hostAgentConfirmed: boolean
  processEndConfirmed: boolean
}

export type RetireIfDead = (sessionId: string, options?: RetireOptions) => Promise<RetireOutcome>

/** Notes that Orbiters have ended, once that is proven. One retirement at a time for each incarnation. */
export function createRetirement(context: HostContext): RetireIfDead {
  const inFlight = new Map<string, RetirementInFlight>()

  function start(record: OrbiterSessionRecord, options: RetireOptions): Promise<Retirement> {
    // As JSON, two different pairs of ids can't give the same key, whatever characters they
    // contain.
    const key = JSON.stringify([record.sessionId, record.incarnationId])
    const before = inFlight.get(key)
    const hostAgentConfirmed = options.hostAgentConfirmedByUser ?? false
    const processEndConfirmed = options.processEndConfirmedByUser ?? false
    // Covered means that the earlier retirement has every confirmation that this call brings. A
    // plain call can join one with a confirmation, but a confirmed call can't join a plain one,
    // which may fail for the very lack of it.
    const isCovered =
      before &&
      (before.hostAgentConfirmed || !hostAgentConfirmed) &&
      (before.processEndConfirmed || !processEndConfirmed)
    if (isCovered) return before.outcome

    const outcome = (async () => {
      // A failure of the earlier one is ignored here, since its own callers receive it and this
      // call may succeed with its confirmation.
      const earlier = await before?.outcome.catch(() => undefined)
      // Confirming the end of the processes is itself stored, so such a call must go on to
      // `retire` even after a success.
      if (earlier === 'retired' && !processEndConfirmed) return earlier
      // After waiting for another retirement the record at hand is out of date.
      return retire(context, before ? reread(context, record) : record, options)
    })()
    const entry = { outcome, hostAgentConfirmed, processEndConfirmed }
    // Nothing is awaited between the lookup and this line, so two calls can't both find the map
    // empty. A follower replaces the entry it waits for, and the next call then queues behind the
    // follower.
    inFlight.set(key, entry)
    const forget = () => {
      // An earlier retirement that finishes must not remove the entry of its follower.
      if (inFlight.get(key) === entry) inFlight.delete(key)
    }
    // Handles both endings, so a failure causes no unhandled rejection here. The caller still gets
    // it from `outcome`.
    outcome.then(forget, forget)
    return outcome
  }

  return async (sessionId, options = {}) => {
    const { expectedIncarnationId } = options
    const record = context.db.getOrbiterSession(sessionId)
    if (!record) return 'absent'
    if (expectedIncarnationId !== undefined && record.incarnationId !== expectedIncarnationId) {
      throw new OrbiterHostError('owner-race', 'Orbiter incarnation changed before retiring it')
    }
    // Noted before the wait. A call that had nothing to add may join a retirement that is writing
    // a new confirmation, and must still not report that one's `retired` as its own.
    const wasStopped = isSettled(record, options)
    const outcome = await start(record, options)
    if (expectedIncarnationId !== undefined) reread(context, record)
    if (!wasStopped && outcome !== 'already-stopped') return outcome
    // A caller that named the incarnation learns that its end is noted. Without a name there was
    // nothing to retire.
    return expectedIncarnationId === undefined ? 'absent' : 'retired'
  }
}

/**
 * Whether there is nothing left to note: the incarnation is retired already, and the person doesn't add a confirmation.
 */
const isSettled = (record: OrbiterSessionRecord, { processEndConfirmedByUser }: RetireOptions) =>
  isStopped(record) && (!processEndConfirmedByUser || isEndConfirmed(record))

function reread({ db }: HostContext, { sessionId, incarnationId }: OrbiterSessionRecord): OrbiterSessionRecord {
  const record = db.getOrbiterSession(sessionId)
  if (record?.incarnationId === incarnationId) return record
  throw new OrbiterHostError('owner-race', 'Orbiter incarnation changed while retiring it')
}

async function retire(context: HostContext, record: OrbiterSessionRecord, options: RetireOptions): Promise<Retirement> {
  if (isSettled(record, options)) return 'already-stopped'
  // Fails when the end can be neither proven nor ruled out, so false means that something still
  // runs.
  const isEnded = await isExistingEnded(context, record, options)
  const current = reread(context, record)
  // Another back end or call may have noted the end during the proof.
  if (isSettled(current, options)) return 'already-stopped'
  if (!isEnded) return isSpawnPending(current) ? endUnused(context, current) : 'running'
  const isConfirmed = options.processEndConfirmedByUser === true
  // Even a dead incarnation is claimed first, so that only its owner writes. An owner out of sight
  // is replaced if the person confirms the end now or did so before.
  const owned = await claimOwner(context, current, { replaceUnknown: isConfirmed || isEndConfirmed(current) })
  try {
    // `markStopped` writes the whole recovery state, built from this record. With an older record
    // it would undo changes made since.
    markStopped(context, { ...owned, record: reread(context, record) }, isConfirmed)
  } finally {
    // Also after a failed write. A lease left behind would name this living process, and later
    // claims would fail with `busy`.
    releaseOwner(context, owned)
  }
  reread(context, record)
  return 'retired'
}

/**
 * Ends an Orbiter whose back end was killed before it could start a program in it. Nobody else would end it, and the
 * next launch must not wait for it.
 */
async function endUnused(context: HostContext, record: OrbiterSessionRecord): Promise<Retirement> {
  // Declared outside so that the `try` covers the claim alone: a `busy` from ending the Orbiter
  // must not be taken for `running`.
  let owned: OwnedRecord
  try {
    owned = await claimOwner(context, record)
  } catch (err) {
    // A living back end owns the Orbiter and may be about to start its program, so it is left
    // alone.
    if (err instanceof OrbiterHostError && err.code === 'busy') return 'running'
    throw err
  }
  await endAndRelease(context, owned)
  return 'retired'
}
