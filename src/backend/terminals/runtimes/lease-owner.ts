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
  /** Tells whether an owner lives whose pid belongs to another PID namespace. */
  foreignOwnerLiveness?: (lease: RuntimeLease) => Promise<Liveness>
}

const probe = async (owner: ProcessIdentity) => (await checkProcessLiveness(owner)).liveness

/** Whether the owner of a lease lives. Every doubt is "unknown", and the lease then still counts. */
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
