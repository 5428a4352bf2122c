/** Whether the back end is signed in to the maker's account service. */
export interface AuthState {
  authenticated: boolean
  /** The service has confirmed that it refuses the token in force. */
  credentialRejected: boolean
  /** False while the service has no address; Orvane is then a local tool, and nobody signs in. */
  serviceConfigured: boolean
}

/** The payload of `auth-changed`. */
export interface AuthChange extends AuthState {
  explicitSignOut?: true
}

/** Whether a person may work here. What needs the account service itself asks `authenticated` instead. */
export const hasAccess = ({ authenticated, serviceConfigured }: AuthState): boolean =>
  authenticated || !serviceConfigured

/** The answer to a token that a client hands in. */
export interface PushedTokenAnswer extends AuthState {
  error?: string
  errorCode?: 'auth_token_rejected'
}

/**
 * What to do with an access token that is to go. With a digest, `revoke` drops every holder of that token and `release`
 * only the named one.
 */
export interface AccessTokenClear {
  tokenDigest?: string
  mode?: 'revoke' | 'release'
  holderId?: string
  reason?: 'sign-out' | (string & {})
}

/** Given to `getLoginUrl` in place of a redirect address: the back end listens for the code itself, on its own computer. */
export const loopbackRedirect = 'loopback'
