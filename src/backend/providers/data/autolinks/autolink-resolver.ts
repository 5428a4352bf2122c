/*
 * Answers which Jira issues a set of branch names or messages mentions. It lists the Jira
 * connections, loads the autolink references of each through a cache, and lets collectAutolinks
 * search the texts with them. Every wait is followed by a check, so that an answer begun before a
 * change of sign-in or an invalidation ends with AuthSupersededError instead of reaching the
 * caller.
 */
import { PromiseCache } from '#common/collections/promise-cache.ts'
import { connectionBaseUrl } from '#common/providers/addresses/base-urls.ts'
import type { AutolinkReference } from '#common/providers/autolink-references.ts'
import { integrationIdOf } from '#common/providers/integration-ids.ts'
import type { AutolinkAnswer, AutolinkRequest } from '#common/providers/item-texts.ts'
import { isJiraProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { AuthSupersededError } from '#backend/account/auth-service.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { listProviders, type ConnectionAccess } from '../connections/access.ts'
import { collectAutolinks, type AutolinkOwner } from './collect-autolinks.ts'

/**
 * Five minutes, counted from the creation of an entry.
 */
const referenceLifetimeMs = 300_000

/**
 * Providers other than Jira give no owners, and connections that are still pending are left out.
 * Only jiraServer owners carry a domain and an instance address; for the others, collectAutolinks
 * takes the origin of the link itself.
 */
const listOwners = (providers: readonly ProviderSummary[]): AutolinkOwner[] =>
  providers.flatMap(({ id: providerId, connections }) =>
    isJiraProvider(providerId)
      ? connections
          .filter(({ status }) => status !== 'pending')
          .map((connection) => ({
            providerId,
            connectionId: connection.tokenId,
            ...(providerId === 'jiraServer' && {
              domain: connection.domain,
              instanceUrl: connectionBaseUrl(connection),
            }),
          }))
      : [],
  )

/** Finds the keys of the person's Jira issues in branch names and messages. */
export function createAutolinkResolver({ access, logger }: { access: ConnectionAccess; logger: ScopedLogger }) {
  const createCache = () =>
    new PromiseCache<string, AutolinkReference[] | undefined>({ createTTL: referenceLifetimeMs })
  // One cache for each provider, so that one can be cleared while the other keeps its references.
  const caches = { jira: createCache(), jiraServer: createCache() }
  let generation = 0

  // The whole owner is the key, so a connection whose domain or address changes gets an entry of
  // its own.
  const loadReferences = (owner: AutolinkOwner) =>
    caches[owner.providerId].getOrCreate(JSON.stringify(owner), async (entry) => {
      const { providerId, connectionId, domain } = owner
      const pair = await access.manager
        .getJiraAutolinks({ providerId: integrationIdOf(providerId)!, connectionId, domain })
        .catch((err: unknown) => logger.warn('the autolink references could not be read', { providerId, err }))
      // A failed read must not stay for the full lifetime: the entry is dropped, and the next
      // request tries again. The undefined result marks this owner as unanswered.
      if (!pair) entry.invalidate()
      return pair?.[1]
    })

  return {
    async resolveAutolinks(this: void, request: AutolinkRequest): Promise<AutolinkAnswer> {
      // Both are taken before the first wait. Taken later, they would miss a change that happened
      // during it.
      const [startedIn, isCurrent] = [generation, access.watchCredential()]
      function check() {
        if (generation !== startedIn || !isCurrent()) throw new AuthSupersededError('autolinks')
      }
      const owners = access.isSignedIn() ? listOwners(await listProviders(access)) : []
      check()
      const loaded = await Promise.all(
        owners.map(async (owner) => ({ owner, references: await loadReferences(owner) })),
      )
      check()
      // An owner with an empty list of references has answered and stays; only undefined drops
      // out.
      const answered = loaded.flatMap(({ owner, references }) => (references ? { owner, references } : []))
      const answer = await collectAutolinks(request, answered, check)
      check()
      // With three owners of which one couldn't be read, 2 < 3 sets fetchFailed, and the links of
      // the other two are still returned.
      return { ...answer, ...(answered.length < owners.length && { fetchFailed: true }) }
    },

    invalidateAutolinks(providerIds: readonly ProviderId[] = ['jira', 'jiraServer']): void {
      for (const providerId of providerIds.filter(isJiraProvider)) {
        // The counter is shared by both providers, so clearing one also ends running requests that
        // use the other. Without it, such a request could answer with references loaded before the
        // clearing.
        generation++
        caches[providerId].clear()
      }
    },
  }
}
