import { isRecord, textOf } from '#common/json/read.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { AccountHttpError, type AccountHttp } from './account-http.ts'
import type { AccessToken, CredentialSource } from './credential.ts'

export interface CloudAccountRecord {
  id: string
  name?: string
  email?: string
}

/** The account to which provider connections belong, and the way to what the account service keeps for it. */
export interface CloudAccount {
  /** The account that is signed in; nothing while nobody is, or while the service refuses the token. */
  getAccount(): Promise<CloudAccountRecord | undefined>
  /** Sends a request to the account service. Without any token, nothing is sent and the answer is a 401. */
  fetchQmApi(path: string, init?: RequestInit, token?: AccessToken): Promise<Response>
}

const notSignedIn = () => new Response(null, { status: 401, statusText: 'Unauthorized' })

/** While the account service has no address, connections belong to this owner. Only the provider services know of it. */
export const localOwnerAccount: CloudAccount = {
  getAccount: async () => ({ id: 'local' }),
  fetchQmApi: async () => notSignedIn(),
}

export function createCloudAccount({
  holders,
  http,
  logger: parent,
}: {
  holders: CredentialSource
  http: AccountHttp
  logger: ScopedLogger
}): CloudAccount {
  const logger = parent.child('qm-cloud-account')
  return {
    async getAccount() {
      const token = holders.getAccessToken()
      if (!token) return undefined
      let info: unknown
      try {
        info = await http.fetchAccountInfo(token)
      } catch (err) {
        if (err instanceof AccountHttpError && err.status === 401) {
          logger.warn('getAccount: QM account token is unauthorized')
          return undefined
        }
        logger.warn('getAccount: QM account fetch failed', { err })
        throw err
      }
      const [id, name, email] = ['id', 'username', 'email'].map((member) =>
        isRecord(info) ? textOf(info[member]) : undefined,
      )
      if (id) return { id, ...(name && { name }), ...(email && { email }) }
      logger.warn('getAccount: QM account response carried no id')
      throw new Error('QM account response carried no id')
    },
    fetchQmApi: async (path, init = {}, token = holders.getAccessToken()) =>
      token ? http.send(path, init, token) : notSignedIn(),
  }
}
