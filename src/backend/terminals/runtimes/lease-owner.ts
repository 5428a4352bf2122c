import {
  checkProcessLiveness,
  isForeignPidNamespace,
  type ProcessIdentity,
  type ProcessLiveness,
} from '#backend/foundation/processes/identity.ts'
import type { RuntimeLease } from './lease.ts'

export type Liveness = ProcessLiveness['liveness']

export interface OwnerLivenessSources {
  identityLiveness?: (owner: ProcessIdentity) => Promise<Liveness>
  /** For an owner whose pid says nothing here. */
  foreignOwnerLiveness?: (lease: RuntimeLease) => Promise<Liveness>
}

const probe = async (owner: ProcessIdentity) => (await checkProcessLiveness(owner)).liveness

/** Every doubt is "unknown", and keeps what the lease names. */
export async function leaseOwnerLiveness(
  lease: RuntimeLease,
  { identityLiveness = probe, foreignOwnerLiveness }: OwnerLivenessSources = {},
): Promise<Liveness> {
  try {
    if (!isForeignPidNamespace(lease.pidNamespace)) return await identityLiveness(lease.owner)
    return foreignOwnerLiveness ? await foreignOwnerLiveness(lease) : 'unknown'
  } catch {
    return 'unknown'
  }
}
