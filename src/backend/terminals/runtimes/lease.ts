import { isRecord, parseJson, type JsonRecord } from '#common/json/read.ts'
import { isPositiveInteger } from '#common/json/checks.ts'
import type { ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import { isSha256 } from './manifest.ts'

/** States that somebody needs certain runtimes. Nobody removes them while the lease's owner may be alive. */
export interface RuntimeLease {
  version: 1
  /** A lowercase UUID. */
  leaseId: string
  /** Who has the lease. `backend`: it is starting the Orbiter, which then gets a lease of its own. */
  holder: 'backend' | 'orbiter'
  /** Identifies the data folder whose back end made the incarnation. */
  installId: string
  sessionId: string
  /** The id of the Orbiter's incarnation. */
  generation: string
  /** The digests of the needed runtimes, sorted. */
  runtimeDigests: string[]
  owner: ProcessIdentity
  /** The PID namespace in which the owner's pid counts. */
  pidNamespace?: string
  /** When it was made, as an ISO time. */
  createdAt: string
  ephemeral: boolean
  /** How long the owner runs without a back end before it ends itself. */
  maxDetachedMs?: number
}

const maxDigests = 64
const maxIdentifierLength = 512

const isUuid = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/.test(value)
const isIdentifier = (value: unknown): value is string =>
  typeof value === 'string' && /^\P{Cc}+$/u.test(value) && value.length <= maxIdentifierLength

function require(holds: boolean, message: string): asserts holds {
  if (!holds) throw new TypeError(message)
}

/** Checks a lease and picks its known members. Fails for a value that is none. */
export function parseLease(value: unknown): RuntimeLease {
  require(isRecord(value), 'runtime lease must be an object')
  const { version, leaseId, holder, owner, pidNamespace, createdAt, ephemeral, maxDetachedMs } = value
  require(version === 1, 'runtime lease version must be 1')
  require(isUuid(leaseId), 'leaseId must be a lowercase UUID')
  require(holder === 'backend' || holder === 'orbiter', 'holder must be backend or orbiter')
  const [installId, sessionId, generation] = (['installId', 'sessionId', 'generation'] as const).map((name) => {
    const text = value[name]
    require(isIdentifier(text), `${name} must be an identifier`)
    return text
  }) as [string, string, string]
  const runtimeDigests = parseDigests(value.runtimeDigests)
  require(isRecord(owner) &&
    isPositiveInteger(owner.pid) &&
    typeof owner.startIdentity === 'string', 'owner must be a process identity')
  require(pidNamespace === undefined || isIdentifier(pidNamespace), 'pidNamespace must be an identifier')
  require(typeof createdAt === 'string' && !Number.isNaN(Date.parse(createdAt)), 'createdAt must be an ISO time')
  require(typeof ephemeral === 'boolean', 'ephemeral must be a boolean')
  require(maxDetachedMs === undefined || isPositiveInteger(maxDetachedMs), 'maxDetachedMs must be a positive integer')
  require(!ephemeral || maxDetachedMs !== undefined, 'ephemeral runtime leases require maxDetachedMs')
  return {
    version,
    leaseId,
    holder,
    installId,
    sessionId,
    generation,
    runtimeDigests,
    owner: { pid: owner.pid as number, startIdentity: owner.startIdentity as string },
    ...(pidNamespace !== undefined && { pidNamespace }),
    createdAt,
    ephemeral,
    ...(maxDetachedMs !== undefined && { maxDetachedMs }),
  }
}

function parseDigests(value: unknown): string[] {
  const isBounded = Array.isArray(value) && value.length > 0 && value.length <= maxDigests
  require(isBounded, 'runtimeDigests must be a non-empty bounded array')
  const digests = value.map((digest: unknown, position) => {
    require(isSha256(digest), `runtimeDigests[${position}] must be a lowercase SHA-256 digest`)
    return digest
  })
  require(new Set(digests).size === digests.length, 'runtimeDigests must not contain duplicates')
  require(digests.every(
    (digest, index) => index === 0 || digests[index - 1]! < digest,
  ), 'runtimeDigests must be sorted')
  return digests
}

export type LeaseReading =
  | { kind: 'lease'; lease: RuntimeLease }
  | { kind: 'not-a-lease'; reason: string }
  /** The lease has an unknown form, perhaps of a newer Orvane, so it is kept. */
  | { kind: 'unrecognised'; reason: string; record: JsonRecord }

const leaseKeys = new Set([
  'leaseId',
  'holder',
  'installId',
  'sessionId',
  'generation',
  'runtimeDigests',
  'owner',
  'pidNamespace',
  'ephemeral',
  'maxDetachedMs',
])

export function readLease(text: string): LeaseReading {
  const value = parseJson(text)
  if (value === undefined) return { kind: 'not-a-lease', reason: 'runtime lease is not valid JSON' }
  try {
    return { kind: 'lease', lease: parseLease(value) }
  } catch (err) {
    const reason = (err as Error).message
    const isLike = isRecord(value) && Object.keys(value).some((key) => leaseKeys.has(key))
    return isLike ? { kind: 'unrecognised', reason, record: value } : { kind: 'not-a-lease', reason }
  }
}
