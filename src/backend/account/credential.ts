import { hash } from 'node:crypto'

/** A token that no log line and no JSON shows by accident. */
export interface AccessToken {
  reveal(): string
}

export const wrapToken = (text: string): AccessToken => ({ reveal: () => text })

/** The token in force. Its tenure changes whenever the signed-in account or its token does. */
export interface Credential {
  tenure: number
  token: AccessToken
}

/** What the services of an account need of whoever holds its token. */
export interface CredentialSource {
  getAccessToken(): AccessToken | undefined
  getCredentialTenure(): number
  getServedCredential(): Credential | undefined
}

/** Names a token between a client and a server without sending it again. */
export const digestToken = (token: string): string => hash('sha256', token)

/** Stands in logs for the token. */
export const shortDigest = (token: string): string => digestToken(token).slice(0, 8)
