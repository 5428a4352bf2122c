/*
 * Turns the token service's answers into connections and tokens. The paths and the reader of the
 * data field are shared with the token source, so both address the service alike. Failures stay
 * distinct from absence throughout: an unreadable list is undefined and an unavailable token
 * throws, while a connection that is gone gives no token.
 */
import { z } from 'zod'
import { recordOf } from '#common/json/read.ts'
import { flattenCloudRows, parseCloudConnectionRows } from '#common/providers/cloud-connection-rows.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import type { IntegrationAccount } from './context.ts'
import type { CloudConnection, CloudProviderToken } from './session.ts'

export const tokenCatalogPath = 'v1/provider-tokens'
/**
 * Encoding keeps an id that contains a slash within one path segment.
 */
export const tokenPath = (tokenId: string, suffix = '') =>
  `${tokenCatalogPath}/tokens/${encodeURIComponent(tokenId)}${suffix}`

/**
 * A body that isn't JSON gives undefined, while an explicit null stays null. The token reader
 * relies on that difference.
 */
export const readData = async (response: Response): Promise<unknown> =>
  recordOf(await response.json().catch(() => undefined))?.data

/**
 * A malformed optional field counts as absent, so it doesn't make the whole token unusable.
 */
const optionalText = z.string().optional().catch(undefined)
const cloudToken = z.object({
  accessToken: z.string(),
  scopes: optionalText,
  type: optionalText,
  appKey: optionalText,
  expiresIn: z.number().catch(0),
})

/** Reads connections and tokens from the token service. */
export function createCloudIntegrations(account: IntegrationAccount) {
  const succeeds = async (path: string, method: string) => (await account.qmApiFetch(path, { method })).ok

  return {
    /** The connections; undefined when the list can't be read, which is not the same as an empty one. */
    async getConnections(): Promise<CloudConnection[] | undefined> {
      try {
        const response = await account.qmApiFetch(tokenCatalogPath)
        const rows = response.ok ? parseCloudConnectionRows(await readData(response)) : undefined
        return (
          rows &&
          flattenCloudRows(rows).map((row) => {
            const { tokenId: id, provider, domain, accountName, resource } = row
            // Compared by identity: a row is primary when it is itself one of the top-level rows.
            return { id, provider, domain, accountName, resource, primary: rows.includes(row) }
          })
        )
      } catch (err) {
        Logger.warn(`The provider connections could not be listed: ${String(err)}`)
        return undefined
      }
    },

    /**
     * The token of a connection; undefined when the connection is gone. Any other failure is thrown, so that no stored
     * session is deleted because of it.
     */
    async getToken(connectionId: string, refresh: boolean): Promise<CloudProviderToken | undefined> {
      const response = await account.qmApiFetch(tokenPath(connectionId, refresh ? '/refresh' : ''), {
        method: refresh ? 'POST' : 'GET',
      })
      const data = await readData(response)
      // This comes before the check of the shape, which null would fail. A 200 with null data
      // means gone; a 500 without data goes on to the error below.
      if (response.status === 404 || (response.ok && data === null)) return undefined
      const token = cloudToken.safeParse(data)
      if (!response.ok || !token.success)
        throw new Error(`The provider credential is unavailable (status ${response.status})`)
      return token.data
    },

    setPrimaryConnection: (connectionId: string) => succeeds(tokenPath(connectionId, '/primary'), 'POST'),
    disconnectConnection: (connectionId: string) => succeeds(tokenPath(connectionId), 'DELETE'),
  }
}
