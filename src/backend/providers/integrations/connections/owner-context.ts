import { isCancellation } from '#common/async/cancellation.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import { parseCloudConnectionRows, type CloudConnectionRow } from '#common/providers/cloud-connection-rows.ts'
import { readData, tokenCatalogPath, tokenPath } from '../frame/cloud-integrations.ts'
import { createGate } from '../frame/gate.ts'
import { createTurns } from '../frame/turns.ts'
import {
  RegistrationAccountChangedError,
  RegistrationCloudError,
  registrationFailureReason,
  toCloudError,
} from './errors.ts'
import type { OwnerStore } from './owner-store.ts'
import { distinct, localOwnerId, type Owner } from './records.ts'

/** The account service, as far as connections need it. */
export interface AccountCloud {
  /** The account credential; undefined while signed out. The tenure changes with every sign-in and sign-out. */
  getCredential(): { fingerprint: string; tenure: number } | undefined
  /** Reads about the account. A failure has the `status` of the answer. */
  fetchAccountInfo(): Promise<{ id?: unknown } | null>
  request(path: string, init: RequestInit): Promise<Response>
}

const requestTimeoutMs = 10_000
/** How long a deleted token may still appear in the cloud's list. */
const listLagMs = 30_000

/** An owner record, with access to its cloud as long as the same account credential is signed in. */
function createOwnerContext(
  owner: Owner,
  store: OwnerStore,
  cloud: AccountCloud | undefined,
  isCurrent: () => boolean,
) {
  let version = 0
  const removedAt = new Map<string, number>()
  const isRemoved = (tokenId: string) => Date.now() - (removedAt.get(tokenId) ?? 0) < listLagMs
  const assertCurrent = () => {
    if (!isCurrent()) throw new RegistrationAccountChangedError()
  }

  async function request(path: string, init: RequestInit = {}): Promise<Response> {
    assertCurrent()
    if (!cloud) return Response.json({}, { status: 404 })
    // The cloud may give a new row the id of one that was deleted.
    if (init.method === 'POST' && path === tokenCatalogPath) removedAt.clear()
    try {
      return await cloud.request(path, { ...init, redirect: 'error', signal: AbortSignal.timeout(requestTimeoutMs) })
    } finally {
      if ((init.method ?? 'GET') !== 'GET') version++
    }
  }

  /** Reads the cloud's rows into the owner record. When a change of ours has overtaken the list, it is read again. */
  async function discover(): Promise<CloudConnectionRow[]> {
    if (!cloud) return []
    const before = version
    const response = await request(tokenCatalogPath)
    if (!response.ok) throw await toCloudError(response)
    const listed = parseCloudConnectionRows(await readData(response))
    assertCurrent()
    if (!listed) throw new RegistrationCloudError('unreachable')
    if (version !== before) return discover()
    const rows = withoutTokens(listed, isRemoved)
    if (!owner.cloudKnown || JSON.stringify(rows) !== JSON.stringify(owner.cloud)) {
      store.change(owner, () => Object.assign(owner, { cloud: rows, cloudKnown: true }))
    }
    return rows
  }

  async function readCredential(tokenId: string): Promise<string> {
    const response = await request(tokenPath(tokenId))
    if (!response.ok) throw await toCloudError(response)
    const accessToken = textOf(recordOf(await readData(response))?.accessToken)
    assertCurrent()
    if (!accessToken) throw new RegistrationCloudError('unreachable')
    return accessToken
  }

  /** Notes a deleted token, so that neither an outdated list nor the last known rows bring it back. */
  function rememberRemoved(tokenId: string): void {
    removedAt.set(tokenId, Date.now())
    store.change(owner, () => (owner.cloud = withoutTokens(owner.cloud, isRemoved)))
  }

  /**
   * The context. Its `serialize` takes a provider id, and runs work on that provider's registrations one step at a
   * time.
   */
  return {
    owner,
    isCurrent,
    assertCurrent,
    request,
    discover,
    readCredential,
    rememberRemoved,
    version: () => version,
    serialize: createTurns(),
  }
}

/**
 * Rows without removed tokens. The first secondary connection takes the place of a removed top-level row, although it
 * isn't known which one the cloud has made the primary.
 */
function withoutTokens(rows: CloudConnectionRow[], isRemoved: (tokenId: string) => boolean): CloudConnectionRow[] {
  return rows.flatMap((row) => {
    const secondaries = row.secondaries && withoutTokens(row.secondaries, isRemoved)
    if (!isRemoved(row.tokenId)) return { ...row, ...(secondaries && { secondaries }) }
    const [next, ...others] = secondaries ?? []
    return next ? { ...next, primaryKnown: false as const, secondaries: others } : []
  })
}

export type OwnerContext = ReturnType<typeof createOwnerContext>

/** Makes a function that opens the present owner; undefined while signed out. Without a cloud it is the local owner. */
export function createOwnerResolver(
  store: OwnerStore,
  cloud: AccountCloud | undefined,
): () => Promise<OwnerContext | undefined> {
  const gate = createGate()
  const open = (id: string): Owner =>
    store.get(id) ?? { id, fingerprints: [], cloud: [], pending: [], ...(!cloud && { cloudKnown: true }) }
  let context: OwnerContext | undefined

  return async () => {
    if (context?.isCurrent()) return context
    if (!cloud) return (context = createOwnerContext(open(localOwnerId), store, undefined, () => true))
    const credential = cloud.getCredential()
    if (!credential) return undefined
    const { fingerprint, tenure } = credential
    return gate('resolveOwner', [tenure], async () => {
      const known = store.find(fingerprint)
      const account = await cloud.fetchAccountInfo().catch((cause: unknown) => {
        if (isCancellation(cause)) throw cause
        if (known && registrationFailureReason(cause) !== 'account-rejected') return known
        throw new Error('Account unavailable', { cause })
      })
      const id = textOf(account?.id)
      if (!id) throw new Error('Account unavailable')
      const owner = open(id)
      const opened = createOwnerContext(owner, store, cloud, () => cloud.getCredential()?.tenure === tenure)
      opened.assertCurrent()
      if (known !== owner)
        store.change(owner, () => (owner.fingerprints = distinct(...owner.fingerprints, fingerprint)))
      return (context = opened)
    })
  }
}
