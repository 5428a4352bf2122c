import type { IntegrationId } from '#common/providers/integration-ids.ts'
import { ProviderArgumentError } from './errors.ts'
import { isPersonalToken, type TokenWithInfo } from './token.ts'

export interface Credential {
  token?: string
  isPAT?: boolean
  /** Trello's application key. */
  appKey?: string
  /** The user name and password; for Azure DevOps only, in place of a token. */
  basicCredentials?: { username: string; password: string }
}

const basic = (userAndSecret: string) => `Basic ${Buffer.from(userAndSecret).toString('base64')}`

/**
 * The header with which a host takes a token. This is the only place that knows the forms of all hosts. A self-hosted
 * kind may be named by its cloud sibling.
 */
export function authorizationHeader(providerId: IntegrationId, credential: Credential): string {
  const { token, isPAT, appKey, basicCredentials } = credential
  if (basicCredentials) return basic(`${basicCredentials.username}:${basicCredentials.password}`)
  if (!token) throw new ProviderArgumentError(providerId, `Not connected to provider ${providerId}`)
  // The platform would refuse such a header with an error that quotes it.
  if (/[^ -~]/.test(`${token}${appKey ?? ''}`)) {
    throw new ProviderArgumentError(providerId, `The token for ${providerId} holds characters that cannot be sent`)
  }

  switch (providerId) {
    case 'azureDevOps':
    case 'azure-devops-server':
      return isPAT ? basic(`:${token}`) : `Bearer ${token}`
    case 'bitbucket':
    case 'jira':
      // A person's token is `email:token`. That of a workspace or a service account has no e-mail address.
      return isPAT && token.includes(':') ? basic(token) : `Bearer ${token}`
    case 'linear':
      return token
    case 'trello':
      return `OAuth oauth_consumer_key="${encodeURIComponent(appKey ?? '')}", oauth_token="${encodeURIComponent(token)}"`
    default:
      return `Bearer ${token}`
  }
}

export const providerAuthHeaders = (providerId: IntegrationId, credential: Credential) => ({
  Authorization: authorizationHeader(providerId, credential),
})

/** The header for a connection's own token. */
export const sessionAuthorization = (
  token: Pick<TokenWithInfo, 'providerId' | 'accessToken' | 'type'> & { appKey?: string },
): string =>
  authorizationHeader(token.providerId, {
    token: token.accessToken,
    isPAT: isPersonalToken(token),
    appKey: token.appKey,
  })
