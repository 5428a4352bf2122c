import { hash } from 'node:crypto'

/** An access token that no log line and no JSON shows by accident. */
export interface AccessToken {
  reveal(): string
}

export const wrapToken = (text: string): AccessToken => ({ reveal: () => text })

/** The token in force. Its tenure changes whenever the signed-in account or its token does. */
export interface Credential {
  tenure: number
  token: AccessToken
}

/** Whoever holds the token of an account, as the services of that account see it. */
export interface CredentialSource {
  getAccessToken(): AccessToken | undefined
  getCredentialTenure(): number
  getServedCredential(): Credential | undefined
}

/** Names a token between a client and a server without sending it again. */
export const digestToken = (token: string): string => hash('sha256', token)

/** The beginning of a token's digest, which stands for it in logs. */
export const shortDigest = (token: string): string => digestToken(token).slice(0, 8)
