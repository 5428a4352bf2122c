/*
 * Answers who the caller is and what they can reach: the current user, organizations or
 * collections, projects, the people of a project and the author of a commit. The methods make a
 * REST context from the options of each call and share one cache of user ids. Cloud and server
 * keep profiles and graph data at different addresses, which is settled by isCloud. Graph accounts
 * take two steps: the listing gives rows with a storage key address, and a second call follows
 * that address to get the account's id.
 */
import { PromiseCache } from '#common/collections/promise-cache.ts'
import type { ProviderAccountRecord, ProviderPage } from '#common/providers/provider-records.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path, withQuery } from '#backend/providers/clients/core/addresses.ts'
import {
  type ProviderApiConfig,
  type ProviderRequestOptions,
  resolveRequestOptions,
} from '#backend/providers/clients/core/request.ts'
import { azureIdentityUrl, azureProfileUrl } from '../model/addresses.ts'
import type { AzureCommit, AzureConnectionData, AzureList, AzureProjectRef } from '../model/wire.ts'
import type { AzureRestContext, CreateRestContext } from '../rest/rest-context.ts'
import { commonPageSize, readContinuedPage } from './continuation.ts'
import { getRepoApiUrl } from '../rest/repository-address.ts'

/** An organization of the cloud service, or a collection of a server. */
export interface AzureOrganizationRecord {
  id: string
  name: string
}

export interface AzureProjectRecord {
  id: string
  name: string
  namespace: string
}

/**
 * One row of the graph listing, with absent values as null. It holds no account id, only the
 * address that answers with it.
 */
interface AzureGraphAccount {
  descriptor: string | null
  name: string | null
  username: string | null
  email: string | null
  avatarUrl: string | null
  storageKeyURL: string | null
}

interface GraphUser {
  descriptor?: string
  displayName?: string
  mailAddress?: string
  _links?: { avatar?: { href?: string }; storageKey?: { href?: string } }
}

/**
 * The token was refused. An organization with public projects answers such a request as if from an anonymous visitor.
 */
export class AnonymousUserError extends Error {
  /**
   * A class of its own lets callers tell this case from other failures with instanceof.
   */
  constructor() {
    super('Current user not found.')
  }
}

type AccountPage = Promise<ProviderPage<ProviderAccountRecord>>

/**
 * Serves both the listing of graph users and the later check of a storage key address, so the two
 * agree on which service is meant.
 */
const graphUrl = (rest: AzureRestContext) => (rest.isCloud ? azureIdentityUrl : rest.baseUrl)

/**
 * The display name fills both name and username, and absent values become null.
 */
function toAccount(id: string, displayName: string | undefined, email: string | undefined): ProviderAccountRecord {
  const name = displayName ?? null
  return { id, name, username: name, email: email ?? null, avatarUrl: null, url: null }
}

async function readInstanceUser(rest: AzureRestContext, namespace: string): Promise<ProviderAccountRecord> {
  const url = `${rest.collectionUrl(namespace)}/_apis/ConnectionData`
  const user = (await rest.get<AzureConnectionData>(url)).authorizedUser
  // The anonymous visitor comes back as an ordinary user in a successful answer, so only the name
  // gives it away. Without this check that visitor's id would pass for the current user's.
  if (!user || user.providerDisplayName === 'Anonymous') throw new AnonymousUserError()
  return toAccount(user.id, user.providerDisplayName, user.properties?.Account?.$value)
}

/** Reads who the user is, and which organizations, projects and people they can see. */
export function azureAccountReads(config: ProviderApiConfig, createRestApiContext: CreateRestContext) {
  // Lives as long as the object returned below, so the ids are shared by the calls made through
  // that object.
  const cachedUserIds = new PromiseCache<string, string>()

  return {
    /** The user's id in one organization. A person has another id in each. */
    getCurrentUserId(namespace: string, options?: ProviderRequestOptions): Promise<string> {
      const rest = createRestApiContext(options)
      // The key joins organization and context key as JSON, so two different pairs can't run
      // together into the same text. The read runs under the signal that the cache hands out,
      // while the caller's own signal is passed as the cancellation of this one request to the
      // cache.
      return cachedUserIds.getOrCreate(
        JSON.stringify([namespace, rest.cacheKey]),
        async (_, signal) => (await readInstanceUser(rest.withSignal(signal), namespace)).id,
        { cancellation: rest.signal },
      )
    },

    async getCurrentUser(_input: object, options?: ProviderRequestOptions): AccountPage {
      // Checked before a context is made, so nothing is sent with such credentials.
      if (resolveRequestOptions(config, options).basicCredentials) {
        throw new Error('Azure DevOps does not support HTTP Basic credentials for this function.')
      }
      const rest = createRestApiContext(options)
      // The cloud serves profiles from a separate address, a server from below its own.
      const profile = await rest.get<{ id: string; displayName?: string; emailAddress?: string }>(
        `${rest.isCloud ? azureProfileUrl : `${rest.baseUrl}/_apis`}/profile/profiles/me`,
      )
      return { data: toAccount(profile.id, profile.displayName, profile.emailAddress) }
    },

    async getCurrentUserForInstance(input: { namespace: string }, options?: ProviderRequestOptions): AccountPage {
      // Reads afresh on each call and neither uses nor fills the id cache.
      return { data: await readInstanceUser(createRestApiContext(options), input.namespace) }
    },

    async getUserForCommit({ repo, oid }: { repo: RepositoryInput; oid: string }, options?: ProviderRequestOptions) {
      const rest = createRestApiContext(options)
      const { author } = await rest.get<AzureCommit>(getRepoApiUrl(rest, repo) + path`/commits/${oid}`)
      // Each value falls back to null by itself, so a commit without an author gives three nulls
      // and no error.
      return { data: { name: author?.name ?? null, email: author?.email ?? null, avatarUrl: author?.imageUrl ?? null } }
    },

    async getOrgsForUser(
      { userId }: { userId: string },
      options?: ProviderRequestOptions,
    ): Promise<ProviderPage<AzureOrganizationRecord[]>> {
      // The address is the cloud's whatever the context says. The collections of a server come
      // from getCollectionsForUser.
      const url = withQuery(`${azureProfileUrl}/accounts`, { memberId: userId, 'api-version': '6.0' })
      const { value } =
        await createRestApiContext(options).get<AzureList<{ accountId: string; accountName: string }>>(url)
      return { data: value.map(({ accountId, accountName }) => ({ id: accountId, name: accountName })) }
    },

    async getCollectionsForUser(
      _input: object,
      options?: ProviderRequestOptions,
    ): Promise<ProviderPage<AzureOrganizationRecord[]>> {
      const rest = createRestApiContext(options)
      // Keyed by id, so a collection that shows up on two pages is kept once. The map's size is
      // also the number of entries to skip next.
      const collections = new Map<string, AzureOrganizationRecord>()
      for (;;) {
        const known = collections.size
        const url = `${rest.baseUrl}/_apis/projectCollections?$top=${commonPageSize}&$skip=${known}`
        const { value } = await rest.get<AzureList<AzureOrganizationRecord>>(url)
        for (const { id, name } of value) collections.set(id, { id, name })
        // With 250 collections the reads skip 0, 100 and 200, and the last one ends the loop with
        // 50 rows. The second condition ends it when a full page brings nothing new; a server that
        // ignored $skip would otherwise be asked forever.
        if (value.length < commonPageSize || collections.size === known) return { data: [...collections.values()] }
      }
    },

    async getAzureProjects(
      { namespace, cursor }: { namespace: string; cursor?: string },
      options?: ProviderRequestOptions,
    ): Promise<ProviderPage<AzureProjectRecord[]>> {
      const rest = createRestApiContext(options)
      // The cursor of the page before goes back as $skip here, whereas the graph listing below
      // sends it as continuationToken.
      const url = withQuery(`${rest.collectionUrl(namespace)}/_apis/projects`, { $top: commonPageSize, $skip: cursor })
      return readContinuedPage(rest, url, ({ id, name }: AzureProjectRef) => ({ id, name, namespace }))
    },

    async getAzureGraphAccountsForAzureProject(
      input: { namespace: string; projectScopeDescriptor?: string; cursor?: string },
      options?: ProviderRequestOptions,
    ): Promise<ProviderPage<AzureGraphAccount[]>> {
      const rest = createRestApiContext(options)
      const url = withQuery(graphUrl(rest) + path`/${input.namespace}/_apis/graph/users`, {
        scopeDescriptor: input.projectScopeDescriptor,
        continuationToken: input.cursor,
      })
      // The storage key link is kept because getAccountFromAzureGraphAccount needs it to find the
      // account's id.
      return readContinuedPage(rest, url, (user: GraphUser) => ({
        descriptor: user.descriptor ?? null,
        name: user.displayName ?? null,
        username: user.displayName ?? null,
        email: user.mailAddress ?? null,
        avatarUrl: user._links?.avatar?.href ?? null,
        storageKeyURL: user._links?.storageKey?.href ?? null,
      }))
    },

    async getAccountFromAzureGraphAccount(
      { azureGraphAccount }: { azureGraphAccount: AzureGraphAccount },
      options?: ProviderRequestOptions,
    ): AccountPage {
      const { storageKeyURL, name, username, email, avatarUrl } = azureGraphAccount
      // The listing leaves null where a user has no such link, so callers must expect this error
      // for those rows. It comes before any request.
      if (!storageKeyURL) throw new Error("Expected 'storageKeyURL' to not be null for 'azureGraphAccount'")
      const rest = createRestApiContext(options)
      // The request carries the token, and the address is somebody else's word.
      if (URL.parse(storageKeyURL)?.origin !== new URL(graphUrl(rest)).origin) {
        // Text that is no address ends here too: URL.parse gives null for it, and undefined equals
        // no origin.
        throw new Error("The 'storageKeyURL' of 'azureGraphAccount' does not lead to the graph service")
      }
      // The storage key becomes the account's id. Everything else is carried over from the listing
      // and not read again.
      const { value } = await rest.get<{ value: string }>(storageKeyURL)
      return { data: { id: value, name, username, email, avatarUrl, url: null } }
    },
  }
}
