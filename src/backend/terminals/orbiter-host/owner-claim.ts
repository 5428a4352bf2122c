import { randomUUID } from 'node:crypto'
import { readOwnIdentity, type ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import type { OrbiterScope } from '#backend/storage/ledger/ledger-transaction.ts'
import type { OrbiterOwner, OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'
import { OrbiterHostError } from './errors.ts'
import type { HostContext } from './host-context.ts'
import { identityUnknown, livenessProbe } from './liveness.ts'
import { isEndConfirmed, withMarks } from './recovery-marks.ts'

/** The record of an incarnation that only this back end may change. */
export interface OwnedRecord {
  record: OrbiterSessionRecord
  owner: OrbiterOwner
}

export const scopeOf = ({ record, owner }: OwnedRecord): OrbiterScope => ({
  sessionId: record.sessionId,
  incarnationId: record.incarnationId,
  ownerToken: owner.token,
})

export async function requireOwnIdentity({ probe }: HostContext): Promise<ProcessIdentity> {
  const own = await readOwnIdentity(probe)
  if (own) return own
  throw new OrbiterHostError('orbiter-identity-unknown', 'Own process identity could not be established')
}

/**
 * The tokens of leases that this process gave up but could not delete from the database, such as on a full disk. They
 * count as free.
 */
const unreleasedTokens = new Set<string>()

/** Makes this back end the owner of the incarnation, unless another owner may be alive. */
export async function claimOwner(
  context: HostContext,
  record: OrbiterSessionRecord,
  { replaceUnknown = isEndConfirmed(record) }: { replaceUnknown?: boolean } = {},
): Promise<OwnedRecord> {
  const { db, dataDirectoryInstallId, timing } = context
  const self = await requireOwnIdentity(context)
  const { sessionId, incarnationId } = record
  let current = record
  for (let attempt = 0; attempt < timing.claimAttempts; attempt += 1) {
    const present = current.owner
    if (present && !unreleasedTokens.has(present.token)) {
      const isSelf = present.pid === self.pid && present.startIdentity === self.startIdentity
      // Only one back end works in a data folder, so an earlier one can't be driving the Orbiter unless it is seen alive.
      const isStale = dataDirectoryInstallId !== undefined && current.installId === dataDirectoryInstallId && !isSelf
      const found = await livenessProbe(context)(present)
      if (found.liveness === 'alive') throw new OrbiterHostError('busy', 'Orbiter session already has a live owner')
      if (found.liveness === 'unknown' && !isStale && !replaceUnknown) {
        throw identityUnknown('Orbiter owner identity could not be established', present, found)
      }
    }
    const owner = { token: randomUUID(), ...self, acquiredAt: new Date().toISOString() }
    const wasTaken = db.acquireOrbiterOwnerLease({
      sessionId,
      incarnationId,
      owner,
      ...(present && { expectedOwner: present }),
    })
    const reread = db.getOrbiterSession(sessionId)
    if (reread?.incarnationId !== incarnationId) {
      throw new OrbiterHostError('owner-race', 'Orbiter incarnation changed while claiming it')
    }
    if (wasTaken && present) unreleasedTokens.delete(present.token)
    if (wasTaken) return { record: reread, owner }
    current = reread
  }
  throw new OrbiterHostError('owner-race', 'Orbiter owner claim did not settle')
}

/** Gives up the ownership. Never fails, so that it can't hide an earlier failure. */
export function releaseOwner({ db, logger }: HostContext, { record, owner }: OwnedRecord): void {
  const { sessionId, incarnationId } = record
  try {
    db.releaseOrbiterOwnerLease({ sessionId, incarnationId, owner })
  } catch (err) {
    unreleasedTokens.add(owner.token)
    logger.debug('orbiter: could not release an owner lease', { err, sessionId })
  }
}

/** Notes that the incarnation has ended for good. */
export function markStopped({ db }: HostContext, owned: OwnedRecord, isEndConfirmedNow = false): void {
  const { record } = owned
  db.setOrbiterRecoveryState({
    ...scopeOf(owned),
    version: record.recovery.version,
    state: withMarks(record, {
      lifecycle: 'stopped',
      ...(isEndConfirmedNow && { processEndConfirmedByUser: true }),
    }),
    updatedAt: new Date().toISOString(),
  })
}
