import type { Organisation, Whoami } from '#common/account/account.ts'
import { isRecord, type JsonRecord } from '#common/json/read.ts'
import { parseOrgAgentPolicy } from '#common/records/org-agent-policy.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { createSettingsWriter } from '#backend/storage/settings-writer.ts'

const choiceKey = 'activeOrganizationId'
export const whoamiCacheKey = 'provider.whoami.cache'
/**
 * The setting that stores the last provider list for the next start. Like the other caches of the providers' answers,
 * it belongs to the account that was signed in.
 */
export const providerListCacheKey = 'provider.list.cache'
export const featureFlagsCacheKey = 'featureFlags.cache'
/**
 * The prefix of stored lists of issues and pull requests. They are large, and every page reads all settings, so they
 * are stored with the providers' values.
 */
export const providerSnapshotPrefix = 'snapshot:'
const accountCacheKeys = [
  whoamiCacheKey,
  featureFlagsCacheKey,
  providerListCacheKey,
  'provider.visibility.cache',
  'provider.issues.cache',
]
const none = JSON.stringify('')

/** Knows for which of the account's organisations the person works. */
export interface ActiveOrganizationService {
  read(): Promise<Organisation | null>
  /** The organisation, as far as it is known without a request. */
  readPersisted(): Organisation | null
  orgId(): Promise<string | null>
  /** Finds an organisation; null when the account doesn't belong to it. @uncalled */
  resolveScope(organizationId: string): Promise<{ id: string } | null>
  currentFor(whoami: Whoami): Organisation | null
  clearPersistedAuthCaches(): void
}

export function createActiveOrganizationService({
  db,
  events,
  whoami: askWhoami,
  readCached,
}: {
  db: AppDatabase
  events: BackendEventEmitter
  /** Reads the signed-in person and their organisations; null while nobody is signed in. */
  whoami: () => Promise<Whoami | null>
  /** The answer of `whoami` that was stored last. */
  readCached: () => Whoami | null
}): ActiveOrganizationService {
  const settings = createSettingsWriter({ db, events })
  const readChoice = () => {
    const id = db.getSettingParsed(choiceKey)
    return typeof id === 'string' && id !== '' ? id : null
  }
  /** Stores the chosen organisation. Answers whether the choice has changed. */
  const storeChoice = (id: string) => {
    const text = JSON.stringify(id)
    if ((db.getSetting(choiceKey) ?? none) === text) return false
    db.setSetting(choiceKey, text)
    return true
  }

  const service: ActiveOrganizationService = {
    async read() {
      if (readChoice() === null) return (await askWhoami())?.organization ?? null
      const whoami = readCached() ?? (await askWhoami())
      return whoami && service.currentFor(whoami)
    },
    readPersisted() {
      const cached = readCached()
      return cached && resolveOrganisation(readChoice(), cached)
    },
    orgId: async () => (await service.read())?.id ?? null,
    async resolveScope(organizationId) {
      const whoami = readCached() ?? (await askWhoami())
      const known = whoami && organisationsOf(whoami).find(({ id }) => id === organizationId)
      return known ? { id: known.id } : null
    },
    currentFor(whoami) {
      const choice = readChoice()
      const current = resolveOrganisation(choice, whoami)
      // The account may have left the organisation that was chosen.
      if (choice !== null && current?.id !== choice) {
        settings.update(
          () => storeChoice(current?.id ?? ''),
          (hasChanged) => hasChanged,
        )
      }
      return current
    },
    clearPersistedAuthCaches() {
      settings.update(
        () => {
          for (const key of accountCacheKeys) db.setSetting(key, 'null')
          db.deleteProviderValuesByPrefix(providerSnapshotPrefix)
          return storeChoice('')
        },
        (hasChanged) => hasChanged,
      )
    },
  }
  return service
}

const organisationsOf = ({ organization, otherOrganizations }: Whoami) =>
  organization ? [organization, ...otherOrganizations] : otherOrganizations

const resolveOrganisation = (choice: string | null, whoami: Whoami): Organisation | null =>
  organisationsOf(whoami).find(({ id }) => id === choice) ?? whoami.organization

/**
 * Checks a stored `whoami`. Null unless it is complete, because a half one could put somebody into the wrong
 * organisation.
 */
export function parseWhoami(value: unknown): Whoami | null {
  if (!isRecord(value) || !isRecord(value.user) || !Array.isArray(value.otherOrganizations)) return null
  const { id, email, name } = value.user
  if (typeof id !== 'string' || typeof email !== 'string') return null
  const organization = isAbsent(value.organization) ? null : parseOrganisation(value.organization)
  const others = value.otherOrganizations.map(parseOrganisation)
  if (organization === undefined || !others.every((other) => other !== undefined)) return null
  return {
    user: { id, email, name: typeof name === 'string' ? name : '' },
    organization,
    otherOrganizations: others,
  }
}

const isAbsent = (value: unknown) => value === null || value === undefined

function parseOrganisation(value: unknown): Organisation | undefined {
  const { id, name, role, ...rest }: JsonRecord = isRecord(value) ? value : {}
  if (typeof id !== 'string' || typeof name !== 'string') return undefined
  if (role !== undefined && typeof role !== 'string') return undefined
  const agentPolicy = parseOrgAgentPolicy(rest.agentPolicy)
  return { id, name, ...(role !== undefined && { role }), ...(agentPolicy && { agentPolicy }) }
}
