import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { recordOf } from '#common/json/read.ts'
import { isSelfHostedProvider, providerIds, type ProviderId } from '#common/providers/provider-ids.ts'
import type { AllVisibleToken } from '#common/providers/read-health.ts'
import type { HiddenScopes } from '#common/providers/visibility/visibility-matcher.ts'
import {
  isEmptyVisibilityScope,
  normalizeVisibilityScope,
  parseVisibilityLists,
  visibilityScopesEqual,
  type VisibilityLists,
  type VisibilityScope,
} from '#common/providers/visibility/visibility-scope.ts'
import type { VisibilityHolder, VisibilitySnapshot } from '#common/providers/visibility/visibility-snapshot.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { createProviderVisibilityStore, emptyScope, type UserDocument } from './visibility-store.ts'

export class ProviderVisibilityInvalidError extends CodedError {
  override name = 'ProviderVisibilityInvalidError'

  constructor(message: string) {
    super('provider_visibility_invalid', message, { kind: 'invalid' })
  }
}

const superseded = () =>
  new CodedError('provider_visibility_superseded', 'The hidden scope was changed meanwhile. Look at it again.', {
    kind: 'conflict',
  })

interface Neighbours<Credential> {
  userData: UserDocument<Credential>
  db: Pick<AppDatabase, 'getSettingParsed' | 'setSetting'>
  /** The id of the data's owner; undefined while nobody is signed in. */
  readOwnerId: () => Promise<string | undefined>
  /** Installations that the user data document must not name. */
  deviceOnlyInstallations: (providerId: ProviderId) => Promise<string[]>
  dropAllVisible: () => AllVisibleToken
  announce: (change: VisibilitySnapshot & { allVisibleDropToken?: AllVisibleToken }) => void
  logger: ScopedLogger
}

/** How long the read scopes are used before they are read again, because another device may have changed them. */
const freshMs = 5 * 60_000
const retryAfterMs = 10_000

/** Knows what the person hides of each provider. It is read when it is first needed, and belongs to one account. */
export function createProviderVisibility<Credential>(neighbours: Neighbours<Credential>) {
  const { userData, db, readOwnerId, deviceOnlyInstallations, dropAllVisible, announce, logger } = neighbours
  const queue = createKeyedQueue()
  const instanceId = crypto.randomUUID()
  let snapshot: VisibilitySnapshot = { instanceId, generation: 1, revision: 0, status: 'waiting', hidden: {} }
  let loaded: { ownerId: string; credential: Credential } | undefined
  let readAgainAt = 0

  const deviceKey = (providerId: ProviderId) => `provider.deviceVisibility.${loaded?.ownerId}.${providerId}`
  /**
   * The scopes that are stored on this device. An empty entry counts, too, because it replaces what the document still
   * says about the installation.
   */
  const readOnDevice = (providerId: ProviderId): Record<string, VisibilityLists> =>
    Object.fromEntries(
      Object.entries(recordOf(db.getSettingParsed(deviceKey(providerId))) ?? {}).map(([key, lists]) => [
        key,
        parseVisibilityLists(lists) ?? emptyScope,
      ]),
    )
  async function listDeviceOnly(providerId: ProviderId) {
    const current = await deviceOnlyInstallations(providerId)
    return { current, outgoing: Object.keys(readOnDevice(providerId)).filter((key) => !current.includes(key)) }
  }
  const store = createProviderVisibilityStore(userData, listDeviceOnly)

  function withDeviceScopes(shared: HiddenScopes): HiddenScopes {
    const scopes = providerIds.map((id) => {
      const scope = shared[id] ?? emptyScope
      const installations = { ...scope.installations, ...(isSelfHostedProvider(id) && readOnDevice(id)) }
      return [id, normalizeVisibilityScope({ ...scope, installations }, id)] as const
    })
    return Object.fromEntries(scopes.filter(([, scope]) => !isEmptyVisibilityScope(scope)))
  }

  function publish(status: VisibilitySnapshot['status'], hidden: HiddenScopes): AllVisibleToken | undefined {
    const hasChanged = providerIds.some((id) => !visibilityScopesEqual(snapshot.hidden[id], hidden[id]))
    if (!hasChanged && status === snapshot.status) return undefined
    // Whoever reads waits for the first load, so that one outdates nothing.
    const outdatesReads = hasChanged && snapshot.status !== 'waiting'
    snapshot = { ...snapshot, revision: snapshot.revision + 1, status, hidden }
    const allVisibleDropToken = outdatesReads ? dropAllVisible() : undefined
    announce({ ...snapshot, allVisibleDropToken })
    return allVisibleDropToken
  }

  async function load() {
    if (Date.now() < readAgainAt) return
    const { generation } = snapshot
    try {
      const ownerId = await readOwnerId()
      if (ownerId === undefined) return
      const { visibility, credential } = await store.read()
      if (generation !== snapshot.generation) return
      loaded = { ownerId, credential }
      readAgainAt = Date.now() + freshMs
      publish('ready', withDeviceScopes(visibility))
    } catch (err) {
      if (generation !== snapshot.generation) return
      logger.warn('the hidden scopes could not be read', { err })
      readAgainAt = Date.now() + retryAfterMs
      if (!loaded) publish('failed', {})
    }
  }

  async function read(): Promise<VisibilitySnapshot> {
    if (Date.now() >= readAgainAt) await queue.run('scopes', load)
    return snapshot
  }

  async function save(id: ProviderId, hidden: VisibilityScope, base: VisibilityScope, holder: VisibilityHolder) {
    const isHeld = () => holder.instanceId === instanceId && holder.generation === snapshot.generation
    const { current, outgoing } = await listDeviceOnly(id)
    const devicePart = (scope: VisibilityScope = emptyScope) => {
      const { installations } = normalizeVisibilityScope(scope, id)
      const entries = [...current, ...outgoing].map((key) => [key, installations?.[key] ?? emptyScope] as const)
      return { ...emptyScope, installations: Object.fromEntries(entries) }
    }
    if (!loaded || !isHeld()) throw superseded()
    const [shown, wanted] = [devicePart(snapshot.hidden[id]), devicePart(hidden)]
    const changesDevice = !visibilityScopesEqual(shown, wanted)
    if (changesDevice && !visibilityScopesEqual(shown, devicePart(base))) throw superseded()

    const { visibility, conflict } = await store.save(id, hidden, base, loaded.credential)
    if (!isHeld()) throw superseded()
    if (changesDevice && !conflict) db.setSetting(deviceKey(id), JSON.stringify(wanted.installations))
    const allVisibleDropToken = publish('ready', withDeviceScopes(visibility))
    if (conflict) throw superseded()
    return { visibility: snapshot, allVisibleDropToken }
  }

  return {
    getVisibility: read,
    /** The hidden scopes. Nothing is hidden while they can't be read. */
    async hiddenScopes(this: void): Promise<HiddenScopes> {
      const reading = read()
      // Lists wait for the first load only: an account service that hangs must not hold up every one of them.
      return (snapshot.status === 'waiting' ? await reading : snapshot).hidden
    },
    setVisibility: (...change: Parameters<typeof save>) => queue.run('scopes', () => save(...change)),
    /** Forgets the scopes, because another account has signed in, or nobody is any more. */
    forgetAccount(): void {
      const { generation, revision } = snapshot
      snapshot = { instanceId, generation: generation + 1, revision: revision + 1, status: 'waiting', hidden: {} }
      loaded = undefined
      readAgainAt = 0
      announce(snapshot)
      void read()
    },
  }
}
