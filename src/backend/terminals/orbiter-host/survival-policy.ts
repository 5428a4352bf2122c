import { isRecord, parseJson, textOf } from '#common/json/read.ts'
import {
  isForeignPidNamespace,
  type ProcessIdentity,
  type RecordedProcess,
} from '#backend/foundation/processes/identity.ts'
import { ownPidNamespace } from '#backend/foundation/processes/process-table.ts'
import type { OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'

/** How long an Orbiter stays alive without a back end. */
export interface DetachPolicy {
  /** Whether the Orbiter outlives its back end for `maxDetachedMs` at most. */
  ephemeral: boolean
  maxDetachedMs?: number
}

const thirtyDaysMs = 2_592_000_000

export function requireDetachPolicy({ ephemeral, maxDetachedMs }: DetachPolicy): void {
  if (maxDetachedMs === undefined) {
    if (ephemeral) throw new Error('Ephemeral orbiter sessions require a detach timeout')
  } else if (!Number.isSafeInteger(maxDetachedMs) || maxDetachedMs < 1 || maxDetachedMs > thirtyDaysMs) {
    throw new RangeError('Orbiter detach timeout must be between one millisecond and thirty days')
  }
}

/**
 * Writes the policy as it is stored with the Orbiter. The text also names the PID namespace in which the Orbiter's
 * processes count.
 */
export function writeSurvivalPolicy(policy: DetachPolicy): string {
  return JSON.stringify({ ...policy, pidNamespace: ownPidNamespace() })
}

type Hosted = Pick<OrbiterSessionRecord, 'survivalPolicy'>

export function pidNamespaceOf({ survivalPolicy = '' }: Hosted): string | null {
  const policy = parseJson(survivalPolicy)
  return isRecord(policy) ? (textOf(policy.pidNamespace) ?? null) : null
}

export const isForeignIncarnation = (record: Hosted) => isForeignPidNamespace(pidNamespaceOf(record))

/** One of the record's processes, with the PID namespace that is needed to look for it. */
export const recordedProcess = (record: Hosted, identity: ProcessIdentity): RecordedProcess => ({
  ...identity,
  pidNamespace: pidNamespaceOf(record),
})
