/** What a read of a git host or tracker knows about its own completeness. */

export type ReadCompleteness = 'complete' | 'unknown' | 'partial'

export type ProviderFailureClass = 'authentication' | 'not-found' | 'rate-limit' | 'provider' | 'network' | 'unknown'

/** One collection of a read over several: a site or organization, a project, a repository. */
export interface CollectionScope {
  providerId: string
  resourceId?: string
  projectId?: string
  repositoryId?: string
}

/** Items of a page that could not be mapped. `complete` says whether `keys` names every one of them. */
export interface SkippedItems {
  keys: string[]
  total: number
  complete: boolean
}

export interface ProviderReadFailure {
  kind: ProviderFailureClass
  message: string
  scope?: CollectionScope
  skippedItems?: SkippedItems
  /** The credential as a whole was refused, not only its access to `scope`. */
  credentialRefused?: boolean
  /** Why the host refused, where it says so. */
  cause?: { reason: string; code?: string; remedyUrl?: string }
}

export interface ProviderReadOmission {
  kind: 'provider-limit' | 'recovery-budget' | 'pagination-incomplete'
  scope?: CollectionScope
  limit?: number
  totalCount?: number
  recovery?: 'none'
  /** The order in which the provider served what it did, such as `updated:desc`. */
  sort?: string
}

/** Absent metadata means complete. The two lists are left out when they are empty. */
export interface ProviderReadMetadata {
  completeness: ReadCompleteness
  failures?: ProviderReadFailure[]
  omissions?: ProviderReadOmission[]
}
