export type ReadCompleteness = 'complete' | 'unknown' | 'partial'

/** One collection of a read that spans several. With `providerId` alone it means the provider as a whole. */
export interface CollectionScope {
  providerId: string
  /** An organization or site. */
  resourceId?: string
  projectId?: string
  repositoryId?: string
}

export type ProviderFailureClass = 'authentication' | 'not-found' | 'rate-limit' | 'provider' | 'network' | 'unknown'

export type RefusalReason =
  | 'oauth-app-not-allowed'
  | 'access-denied'
  | 'conditional-access'
  | 'unreachable'
  | 'unexpected-response'

/** Why a provider refused, and where the person can mend it. */
export interface RefusalCause {
  reason: RefusalReason
  code?: string
  remedyUrl?: string
}

/** What a provider said when it refused a credential. */
export interface AuthFailureDetails {
  status: number
  detail?: string
  typeKey?: string
  oauthClientId?: string
}

export interface SkippedItems {
  keys: string[]
  total: number
  /** Every skipped item has a key. */
  complete: boolean
}

/** One part of a read that failed. */
export interface ProviderReadFailure {
  kind: ProviderFailureClass
  message: string
  scope?: CollectionScope
  skippedItems?: SkippedItems
  /** The credential itself was refused, and not only its access to the scope. */
  credentialRefused?: boolean
  /** What the integration reads `cause` from. */
  refusal?: AuthFailureDetails
  cause?: RefusalCause
  /** The end of a rate limit, in seconds since the epoch. */
  resetAt?: number
}

/** Results that a read left out. */
export interface ProviderReadOmission {
  kind: 'provider-limit' | 'recovery-budget' | 'pagination-incomplete'
  scope?: CollectionScope
  limit?: number
  totalCount?: number
  /** What the caller can do about it. */
  recovery?: 'none' | 'narrow-scope' | 'fetch-more'
  /** The order that the provider served: a field, a colon and `asc` or `desc`. */
  sort?: string
}

/** What a read knows of its own completeness. Empty lists are left out. */
export interface ProviderReadMetadata {
  completeness: ReadCompleteness
  failures?: ProviderReadFailure[]
  omissions?: ProviderReadOmission[]
}
