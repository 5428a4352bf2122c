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

/** What connections need of the account service. */
export interface AccountCloud {
  /** Nothing while signed out. The tenure changes with every sign-in and sign-out. */
  getCredential(): { fingerprint: string; tenure: number } | undefined
  /** A failure carries the `status` of the answer. */
  fetchAccountInfo(): Promise<{ id?: unknown } | null>
  request(path: string, init: RequestInit): Promise<Response>
}

const requestTimeoutMs = 10_000
/** How long the cloud's list may still show a token that was deleted. */
const listLagMs = 30_000

/** An owner record, and the way to its cloud while the credential that it was opened under is signed in. */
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

  /** Reads the cloud's rows into the owner. A list that a change of ours overtook is read again. */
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

  /** Neither a list that lags behind nor the last known rows may bring a deleted token back. */
  function rememberRemoved(tokenId: string): void {
    removedAt.set(tokenId, Date.now())
    store.change(owner, () => (owner.cloud = withoutTokens(owner.cloud, isRemoved)))
  }

  /** `serialize` takes a provider id: the work on one provider's registrations goes one step at a time. */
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

/** The first secondary takes the place of a top-level row; which one the cloud has made the primary is not known. */
function withoutTokens(rows: CloudConnectionRow[], isRemoved: (tokenId: string) => boolean): CloudConnectionRow[] {
  return rows.flatMap((row) => {
    const secondaries = row.secondaries && withoutTokens(row.secondaries, isRemoved)
    if (!isRemoved(row.tokenId)) return { ...row, ...(secondaries && { secondaries }) }
    const [next, ...others] = secondaries ?? []
    return next ? { ...next, primaryKnown: false as const, secondaries: others } : []
  })
}

export type OwnerContext = ReturnType<typeof createOwnerContext>

/** Answers what opens the owner of now; that answers nothing while signed out. Without a cloud it is the local owner. */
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
