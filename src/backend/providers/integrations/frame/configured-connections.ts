/*
 * Holds the list of connections in memory and in plain storage, and each session as a secret under
 * its own key. Storing, reading and deleting a session take turns per integration and update the
 * list as they go. A single rising counter orders these events: callers take a mark before slow
 * work and hand it back, and work overtaken by a removal is refused. Events are emitted before the
 * matching write has finished.
 */
import { EventEmitter } from 'node:events'
import { hasTexts } from '#common/json/checks.ts'
import { isRecord, parseJson, recordOf } from '#common/json/read.ts'
import { normalizeDomain } from '#common/providers/addresses/hosts.ts'
import {
  isIntegrationId,
  isSelfHostedIntegration,
  publicDomainOf,
  type IntegrationId,
} from '#common/providers/integration-ids.ts'
import type { IntegrationStorage } from './context.ts'
import { baseUrlOf, domainsMatch, sessionFromStored, sessionIdentity } from './session.ts'
import type { ProviderSession, SessionDescriptor, StoredSession } from './session.ts'
import { createTurns } from './turns.ts'

/**
 * The public data of a connection, for which its secret needn't be opened. A local and a cloud record may have the same
 * id.
 */
export interface ConfiguredConnection {
  id: string
  integrationId: IntegrationId
  domain?: string
  baseUrl?: string
  expiresAt?: Date
  /** The token's scopes, separated by commas. */
  scopes: string
  cloud: boolean
  /** Whether this is the primary one of its integration's connections; for a self-hosted kind, of those on its host. */
  primary?: boolean
  type?: string
  accountName?: string
  resourceName?: string
  resourceId?: string
}

interface Events {
  willChangeSession: [{ integrationId: IntegrationId; session: ProviderSession; previousDomain?: string }]
  willRemoveSessions: [{ integrationId: IntegrationId } & SessionDescriptor]
  change: [IntegrationId]
}

interface DeleteOptions {
  /** A mark from before. Sessions that were stored or removed since then aren't touched. */
  signOutMark?: number
  signOut?: boolean
  preserveConfigured?: boolean
}

const storageKey = 'integrations:configured'
/**
 * A change in one of these is announced. The expiry isn't among them, so a renewed token that
 * changes only its expiry is saved silently.
 */
const announcedFields = [
  'domain',
  'baseUrl',
  'scopes',
  'primary',
  'type',
  'accountName',
  'resourceName',
  'resourceId',
] as const

const getSecretKey = (id: IntegrationId, connectionId: string, cloud: boolean) =>
  `session:${cloud ? 'cloud' : 'local'}:${id}|${connectionId}`
/**
 * The side isn't part of the scope, so removing a local session also holds back a late store of
 * the cloud session with the same id.
 */
const connectionScope = (id: IntegrationId, connectionId: string) => `${id}|connection:${connectionId}`
const getHostScope = (id: IntegrationId, domain?: string) =>
  isSelfHostedIntegration(id) && domain ? `${id}|host:${normalizeDomain(domain)}` : id

/**
 * Applied to records from storage and from callers alike. A stored date may come back as text,
 * hence the new Date.
 */
function normalize(record: ConfiguredConnection): ConfiguredConnection {
  const { integrationId, id, expiresAt } = record
  const domain = normalizeDomain(record.domain)
  const baseUrl = isSelfHostedIntegration(integrationId) ? baseUrlOf(record) : record.baseUrl
  // A record without an id is named after its domain, or else its integration's public domain, or
  // else the integration itself.
  const filledId = id || domain || publicDomainOf(integrationId) || integrationId
  return {
    ...record,
    id: filledId,
    domain,
    baseUrl,
    cloud: !!record.cloud,
    primary: !!record.primary,
    expiresAt: expiresAt ? new Date(expiresAt) : undefined,
  }
}

/** Keeps the list of connections consistent with their encrypted sessions. */
export class ConfiguredIntegrationService extends EventEmitter<Events> {
  readonly #storage: IntegrationStorage
  readonly #withLock = createTurns()
  #records: ConfiguredConnection[] | undefined
  /**
   * Raised by each store and removal, whatever the integration, so that two marks tell which event
   * came first without a clock.
   */
  #mark = 0
  /** When sessions were removed, by scope. Storing one that was read before that is refused. */
  readonly #retiredAt = new Map<string, number>()
  /**
   * When a session was last stored, by connection scope. It keeps a removal that began earlier
   * from deleting a newer session.
   */
  readonly #storedAt = new Map<string, number>()

  constructor(storage: IntegrationStorage) {
    super()
    this.#storage = storage
  }

  /**
   * Read from storage on first use; from then on the list in memory counts. The key a record was
   * stored under overrides the integration it names.
   */
  get #all(): ConfiguredConnection[] {
    return (this.#records ??= Object.entries(recordOf(this.#storage.get(storageKey)) ?? {}).flatMap(
      ([integrationId, list]) =>
        isIntegrationId(integrationId) && Array.isArray(list)
          ? list
              .filter(isRecord)
              .map((record) => normalize({ ...(record as unknown as ConfiguredConnection), integrationId }))
          : [],
    ))
  }

  getConfigured(id?: IntegrationId, { domain, cloud }: SessionDescriptor = {}): ConfiguredConnection[] {
    return this.#all.filter(
      (record) =>
        record.integrationId === (id ?? record.integrationId) &&
        record.cloud === (cloud ?? record.cloud) &&
        (domain === undefined || domainsMatch(record.integrationId, record.domain, domain)),
    )
  }

  getSignOutMark(): number {
    return this.#mark
  }

  /**
   * A given id is returned as it is, even without a record. Otherwise the primary connection in
   * the domain wins, or the first one if none is primary.
   */
  resolveConnectionId(id: IntegrationId, { connectionId, domain = '', cloud }: SessionDescriptor): string | undefined {
    const scope = this.getConfigured(id, { domain, cloud })
    return connectionId ?? (scope.find(({ primary }) => primary) ?? scope[0])?.id
  }

  async addOrUpdateConfigured(given: ConfiguredConnection): Promise<void> {
    const record = normalize(given)
    const { integrationId, domain = '' } = record
    const existing = this.getConfigured(integrationId, { cloud: record.cloud }).find(({ id }) => id === record.id)
    // An explicit value wins, then the existing one. A new connection becomes primary only when
    // its domain has no primary yet: the first on a host does, the second doesn't.
    record.primary =
      given.primary ??
      existing?.primary ??
      !this.getConfigured(integrationId, { domain }).some(({ primary }) => primary)
    record.type ??= existing?.type
    record.accountName ??= existing?.accountName
    // The resource's id and name are carried over as a pair, so that a new name is never joined to
    // an old id.
    if (!record.resourceId)
      Object.assign(record, { resourceId: existing?.resourceId, resourceName: existing?.resourceName })
    const isNews = !existing || announcedFields.some((field) => existing[field] !== record[field])
    // Reading sessions leads here too, so an unchanged record must not cause a write.
    if (!isNews && existing.expiresAt?.getTime() === record.expiresAt?.getTime()) return
    this.#records = existing ? this.#all.with(this.#all.indexOf(existing), record) : [...this.#all, record]
    await this.#store(isNews ? integrationId : undefined)
  }

  async removeConfigured(id: IntegrationId, { connectionId, cloud }: SessionDescriptor): Promise<void> {
    const removed = this.getConfigured(id, { cloud }).filter((record) => record.id === connectionId)
    if (removed.length === 0) return
    this.#records = this.#all.filter((record) => !removed.includes(record))
    for (const { primary, domain = '' } of removed) {
      const scope = this.getConfigured(id, { domain })
      // When the primary connection goes, the first one left in its domain takes over, unless
      // another is primary already.
      if (primary && scope[0] && !scope.some((record) => record.primary)) scope[0].primary = true
    }
    await this.#store(id)
  }

  /** Makes a connection the primary one. Answers whether anything changed. */
  async setPrimaryConnection(id: IntegrationId, connectionId: string): Promise<boolean> {
    const named = this.getConfigured(id).filter((record) => record.id === connectionId)
    // When a local and a cloud record share the id, the cloud one is meant.
    const target = named.find(({ cloud }) => cloud) ?? named[0]
    // Holds only records whose flag is wrong. Moving from a to b changes two records; repeating
    // the call changes none and writes nothing.
    const changed = target
      ? this.getConfigured(id, { domain: target.domain ?? '' }).filter(
          (record) => record.primary !== (record === target),
        )
      : []
    for (const record of changed) record.primary = record === target
    if (changed.length > 0) await this.#store(id)
    return changed.length > 0
  }

  /**
   * Stores a session. False when the connection was signed out meanwhile, or another writer has replaced the token that
   * the caller expected.
   */
  storeSession(
    id: IntegrationId,
    session: ProviderSession,
    options: { signOutMark?: number; expectedStoredAccessToken?: string } = {},
  ) {
    const { signOutMark, expectedStoredAccessToken: expected } = options
    return this.#withLock(id, async () => {
      // Without a mark this check never refuses.
      if (this.#isRetiredSince(id, session.id, session.domain, signOutMark)) return false
      const stored = await this.#readSecret(id, session.id, session.cloud)
      if (expected !== undefined && stored?.accessToken !== expected) return false
      if (sessionIdentity(stored) !== sessionIdentity(session)) {
        // Listeners are called while the old secret is still stored, and only when the identity
        // differs, not for each new token.
        this.emit('willChangeSession', { integrationId: id, session, previousDomain: stored?.domain })
      }
      await this.#writeSecret(id, session)
      // Replacing an expected token retires older marks. Say two callers hold mark 4: the first
      // store sets the stored mark to 5 and this one to 6, so the second caller is refused, as 6
      // is above 4.
      if (expected !== undefined && expected !== session.accessToken)
        this.#retiredAt.set(connectionScope(id, session.id), ++this.#mark)
      return true
    })
  }

  getStoredSession(id: IntegrationId, descriptor: SessionDescriptor): Promise<ProviderSession | undefined> {
    return this.#withLock(id, async () => {
      const connectionId = this.resolveConnectionId(id, descriptor)
      if (connectionId === undefined) return undefined
      // When no side is asked for, a local session is preferred to a cloud one.
      for (const cloud of descriptor.cloud === undefined ? [false, true] : [descriptor.cloud]) {
        const stored = await this.#readSecret(id, connectionId, cloud)
        if (!stored) continue
        // Only the cloud hands out sessions that expire, so such a one lies on the wrong side.
        const isMisplaced = !cloud && stored.expiresAt !== undefined && stored.cloud !== false
        const session = sessionFromStored(stored, descriptor, cloud || isMisplaced)
        if (isMisplaced) {
          // Written to the cloud side before the local copy is deleted, so that a failure in
          // between loses no session.
          await this.#writeSecret(id, session)
          await this.#deleteSecrets(id, connectionId, false)
        } else if (!this.getConfigured(id, { cloud: session.cloud }).some((record) => record.id === session.id)) {
          // A secret whose record is missing gets its record back.
          await this.#record(id, session)
        }
        return session
      }
      return undefined
    })
  }

  /**
   * Takes no turn and repairs nothing, so it neither waits for other work nor changes what is
   * stored. A storage failure reaches the caller.
   */
  async peekStoredSession(id: IntegrationId, connectionId: string, cloud: boolean): Promise<StoredSession | undefined> {
    const stored = parseJson((await this.#storage.getSecret(getSecretKey(id, connectionId, cloud))) ?? '')
    return hasTexts(stored, ['id', 'accessToken']) ? (stored as StoredSession) : undefined
  }

  deleteStoredSessions(
    id: IntegrationId,
    descriptor: SessionDescriptor,
    { signOutMark, signOut, preserveConfigured }: DeleteOptions = {},
  ) {
    return this.#withLock(id, async () => {
      const { domain, cloud } = descriptor
      const connectionId = this.resolveConnectionId(id, descriptor)
      // Set before the connection is looked up, so that a sign-out counts even when nothing is
      // stored yet. A store that began earlier is then refused.
      if (signOut) this.#retiredAt.set(getHostScope(id, domain), ++this.#mark)
      if (connectionId === undefined || this.#isRetiredSince(id, connectionId, domain, signOutMark)) return false
      // With mark 3 and a session stored at 5, the newer session stays. Without a mark the limit
      // is infinite and the removal goes ahead.
      if ((this.#storedAt.get(connectionScope(id, connectionId)) ?? 0) > (signOutMark ?? Infinity)) return false
      this.#retiredAt.set(connectionScope(id, connectionId), ++this.#mark)
      this.emit('willRemoveSessions', { integrationId: id, connectionId, cloud, domain })
      await this.#deleteSecrets(id, connectionId, cloud, preserveConfigured)
      return true
    })
  }

  async deleteConnection(id: IntegrationId, connectionId: string, cloud?: boolean): Promise<void> {
    await this.deleteStoredSessions(id, { connectionId, cloud })
  }

  /** Deletes the connections of these integrations without announcing that. */
  async purgeStoredConfiguration(ids: readonly IntegrationId[]): Promise<void> {
    const purged = this.#all.filter(({ integrationId }) => ids.includes(integrationId))
    if (purged.length === 0) return
    for (const { integrationId, id, domain } of purged) {
      // Keeps the records for now; they are removed together below and saved once. Both sides of
      // the id are deleted.
      await this.#deleteSecrets(integrationId, id, undefined, true)
      if (domain) await this.#storage.deleteWorkspace(`connected:${integrationId}:${domain}`)
    }
    this.#records = this.#all.filter((record) => !purged.includes(record))
    await this.#store(undefined)
  }

  /**
   * A removal may have covered the integration, the host or just the connection, so each scope is
   * checked. One at exactly the mark came before it was taken and doesn't count.
   */
  #isRetiredSince(id: IntegrationId, connectionId: string, domain: string | undefined, mark = Infinity): boolean {
    return [id, getHostScope(id, domain), connectionScope(id, connectionId)].some(
      (scope) => (this.#retiredAt.get(scope) ?? 0) > mark,
    )
  }

  /**
   * Reads a stored session. A secret that can't be opened stays, because the keyring may only be locked. One that was
   * opened and holds no session is deleted.
   */
  async #readSecret(id: IntegrationId, connectionId: string, cloud: boolean): Promise<StoredSession | undefined> {
    const text = await this.#storage.getSecret(getSecretKey(id, connectionId, cloud)).catch(() => undefined)
    if (text === undefined) return undefined
    const stored = parseJson(text)
    if (hasTexts(stored, ['accessToken'])) return { id: connectionId, ...stored } as StoredSession
    await this.#deleteSecrets(id, connectionId, cloud)
    return undefined
  }

  async #writeSecret(id: IntegrationId, session: ProviderSession): Promise<void> {
    // The secret comes first: if storing it fails, neither the mark nor the record claims a
    // session that isn't there.
    await this.#storage.storeSecret(getSecretKey(id, session.id, session.cloud), JSON.stringify(session))
    this.#storedAt.set(connectionScope(id, session.id), ++this.#mark)
    await this.#record(id, session)
  }

  #record(
    integrationId: IntegrationId,
    { id, domain, baseUrl, expiresAt, scopes, cloud, type, account, resource }: ProviderSession,
  ) {
    // An empty account label is passed as undefined, so that the name already recorded is kept.
    return this.addOrUpdateConfigured({
      id,
      integrationId,
      expiresAt,
      cloud,
      type,
      scopes: scopes.join(','),
      accountName: account.label || undefined,
      ...(isSelfHostedIntegration(integrationId) && { domain: domain || id, baseUrl }),
      ...(resource && { resourceId: resource.id, resourceName: resource.name }),
    })
  }

  /**
   * Without a side, both secrets are deleted, and both records too unless they are to be
   * preserved.
   */
  async #deleteSecrets(
    id: IntegrationId,
    connectionId: string,
    cloud: boolean | undefined,
    preserveConfigured = false,
  ) {
    for (const side of cloud === undefined ? [false, true] : [cloud])
      await this.#storage.deleteSecret(getSecretKey(id, connectionId, side))
    if (!preserveConfigured) await this.removeConfigured(id, { connectionId, cloud })
  }

  #store(changed: IntegrationId | undefined): Promise<void> {
    if (changed) this.emit('change', changed)
    // The list has its own key, because this is reached from work that already holds an
    // integration's turn. Grouping happens inside the turn, so the latest list is written.
    return this.#withLock(storageKey, () =>
      this.#storage.store(
        storageKey,
        Object.groupBy(this.#all, ({ integrationId }) => integrationId),
      ),
    )
  }
}
