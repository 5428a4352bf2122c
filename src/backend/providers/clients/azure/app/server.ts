/*
 * Answers two questions from a server's connection data: which collection the address names, and
 * who the current user is. Each call reads the data anew. A failed read rejects in both cases, but
 * only the user lookup logs it first.
 */
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { isCancellation } from '#common/async/cancellation.ts'
import type { ItemAccount } from '#common/providers/models/item-parts.ts'
import { decodedSegments, sameAzureName } from '../model/addresses.ts'
import type { AzureConnectionData } from '../model/wire.ts'
import type { AzureOrganizationRecord } from '../provider/accounts.ts'
import type { AzureCall, RestOfCall } from './call.ts'

/** Reads what a server says about itself at the call's `baseUrl`, which may be its root or one collection. */
export function azureServerLookups(restOf: RestOfCall) {
  function readConnectionData(call: AzureCall) {
    const rest = restOf(call)
    return rest.get<AzureConnectionData | null>(`${rest.baseUrl}/_apis/connectionData`)
  }

  return {
    async getAddressedCollection(call: AzureCall): Promise<AzureOrganizationRecord | undefined> {
      // An empty answer becomes `{}`, so both fields fall back. The default applies only to
      // undefined, and the `??` on the next line covers null.
      const { instanceId, webApplicationRelativeDirectory = '' } = (await readConnectionData(call)) ?? {}
      const name = decodedSegments(webApplicationRelativeDirectory ?? '').at(-1)
      const addressed = decodedSegments(new URL(call.baseUrl).pathname).at(-1)
      // Compares the last path segments. If the server reports `/tfs/Team`, a base URL ending in
      // `/tfs/Team` matches, while one ending in `/tfs` compares `Team` with `tfs` and gives
      // undefined.
      return instanceId && name && sameAzureName(name, addressed) ? { id: instanceId, name } : undefined
    },

    async getCurrentUserOnServer(call: AzureCall): Promise<ItemAccount | undefined> {
      try {
        const user = (await readConnectionData(call))?.authenticatedUser
        const username = user?.properties?.Account?.$value
        // A user without an account name counts as unknown, so callers never get an account that
        // lacks a `username`.
        if (!user || !username) return undefined
        return { id: user.id, name: user.providerDisplayName, email: user.emailAddress, username }
      } catch (err) {
        // A cancellation is left out of the log but is rethrown like any other failure.
        if (!isCancellation(err)) Logger.warn(`Failed to get current user from ${call.baseUrl}`)
        throw err
      }
    },
  }
}
