import type { ItemAccount } from '#common/providers/models/item-parts.ts'
import { sameAzureName, uniqueAzureNames } from '#backend/providers/clients/azure/model/addresses.ts'
import type { AzureOrganizationRecord } from '#backend/providers/clients/azure/provider/accounts.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import {
  AuthenticationError,
  AuthenticationErrorReason,
  ProviderNotFoundError,
} from '#backend/providers/clients/core/errors.ts'
import { localizeMessage } from '#backend/providers/clients/foundation/localize-message.ts'
import { type AzureAccess, callAt, collectionApiBaseUrl } from '../access.ts'
import { getAzureScopeVirtualDirectory } from '../repository-placement.ts'

export interface CollectionHints {
  /** The collections that an earlier read listed. */
  getKnownNames(access: AzureAccess): string[]
  /** The open repositories' remotes on this server. */
  getOpenRepositories(): Promise<{ owner: string; project?: string }[]>
}

const refusesToken = (err: unknown): err is AuthenticationError =>
  AuthenticationError.is(err) && err.reason === AuthenticationErrorReason.invalidOrExpired

const collectionAddress = (access: AzureAccess, name: string) => collectionApiBaseUrl(access, name) + path`/${name}`

/**
 * Finds the collections of a server. A personal token can be limited to one collection; the server's root then refuses
 * it, and doesn't say which collection that is.
 */
export class ServerCollections {
  readonly #hints: CollectionHints
  /** The collection that each token is limited to, by discovery key. */
  readonly #tokenCollections = new Map<string, string>()
  /** Failures that showed that the configured address is that of a collection. */
  readonly #listRefusals = new WeakSet<object>()

  constructor(hints: CollectionHints) {
    this.#hints = hints
  }

  async getCurrentUser(access: AzureAccess, preferred?: string): Promise<ItemAccount | undefined> {
    const known = this.#tokenCollections.get(access.discoveryKey)
    if (known) return access.client.getCurrentUserOnServer(callAt(access, collectionAddress(access, known)))
    try {
      return await access.client.getCurrentUserOnServer(callAt(access, access.apiBaseUrl))
    } catch (err) {
      if (!refusesToken(err)) throw err
      const { candidates, shortForms } = await this.#getTokenCollectionCandidates(access, preferred)
      const addressesCollection = candidates.some((name) =>
        sameAzureName(collectionAddress(access, name), access.apiBaseUrl),
      )
      const user = await this.#findTokenCollection(access, addressesCollection ? shortForms : candidates)
      if (user) return user
      throw addressesCollection ? err : toServerLevelRefusal(access, err)
    }
  }

  async listCollections(
    access: AzureAccess,
    userId: string,
    preferred?: string,
  ): Promise<AzureOrganizationRecord[] | undefined> {
    const { api, client, token, apiBaseUrl, signal, discoveryKey } = access
    if (!this.#tokenCollections.has(discoveryKey)) {
      try {
        return await api.read(token, 'getAzureResourcesForUserFn', { userId, baseUrl: apiBaseUrl, signal })
      } catch (err) {
        if (ProviderNotFoundError.is(err)) return [await this.#getCollectionAddressedBy(access, err)]
        if (!refusesToken(err)) throw err
        // A root that knows the user may still refuse to list for a token of one collection.
        await this.#findTokenCollection(
          access,
          (await this.#getTokenCollectionCandidates(access, preferred)).candidates,
        )
        if (!this.#tokenCollections.has(discoveryKey)) throw err
      }
    }
    const name = this.#tokenCollections.get(discoveryKey) ?? ''
    return [
      (await client.getAddressedCollection(callAt(access, collectionAddress(access, name)))) ?? { id: name, name },
    ]
  }

  isListRefusal(err: unknown): boolean {
    return err instanceof Error && this.#listRefusals.has(err)
  }

  clear(): void {
    this.#tokenCollections.clear()
  }

  /**
   * The collection that the configured address names. It is found by the server's refusal, because only a server's root
   * lists collections.
   */
  async #getCollectionAddressedBy(access: AzureAccess, listFailure: Error): Promise<AzureOrganizationRecord> {
    try {
      const collection = await access.client.getAddressedCollection(callAt(access, access.apiBaseUrl))
      if (!collection) throw listFailure
      return collection
    } catch (err) {
      if (err instanceof Error) this.#listRefusals.add(err)
      throw err
    }
  }

  async #getTokenCollectionCandidates(access: AzureAccess, preferred: string | undefined) {
    const open = await this.#hints.getOpenRepositories()
    // A remote without a project in its path has the collection where the project would be.
    const shortForms = uniqueAzureNames(
      open
        .filter(({ owner }) => getAzureScopeVirtualDirectory(access.apiBaseUrl, owner) !== undefined)
        .map(({ project }) => project),
    )
    const owners = open.map(({ owner }) => owner)
    const known = this.#hints.getKnownNames(access)
    return {
      shortForms,
      candidates: uniqueAzureNames([preferred, ...known, ...owners, ...shortForms, 'DefaultCollection']),
    }
  }

  async #findTokenCollection(access: AzureAccess, candidates: readonly string[]): Promise<ItemAccount | undefined> {
    for (const name of candidates) {
      try {
        const user = await access.client.getCurrentUserOnServer(callAt(access, collectionAddress(access, name)))
        if (!user) continue
        this.#tokenCollections.set(access.discoveryKey, name)
        return user
      } catch (err) {
        if (!AuthenticationError.is(err) && !ProviderNotFoundError.is(err)) throw err
      }
    }
    return undefined
  }
}

function toServerLevelRefusal({ token }: AzureAccess, cause: Error): AuthenticationError {
  return new AuthenticationError(
    token,
    localizeMessage('providerRequest.collectionNotFound', { provider: token.providerId }),
    cause,
  )
}
