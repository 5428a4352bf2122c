import type { ProviderId } from './provider-ids.ts'

/** Why the read of a provider failed. */
export type ReadFailureKind = 'auth' | 'rate-limit' | 'unreachable' | 'unexpected-response' | 'incomplete' | 'other'

/** How the last read of one of a provider's lists went. Empty when it went well. */
export interface FeedState {
  failure?: ReadFailureKind
  /** Rows of an earlier read are still shown. */
  keptRows?: true
}

/** `renewing`: refused before, and being tried again. */
export type SignInState = 'refused' | 'renewing'

export interface ConnectionSignIn {
  providerId: ProviderId
  tokenId: string
  state: SignInState
}

export type ByProvider<Value> = Partial<Record<ProviderId, Value>>

/** How the reads behind the to-do list fare. */
export interface TodoReadHealth {
  instanceId: string
  /** Rises when the issue pages published so far no longer count. */
  generation: number
  issues: ByProvider<FeedState>
  pullRequestsAnswered: boolean
  pullRequests: ByProvider<FeedState>
  signIn: ByProvider<SignInState>
  connectionSignIn?: ConnectionSignIn[]
}

/** Orders the versions of one page of the person's issues, which reach a page both as answers and as events. */
export interface IssuePagePublication {
  instanceId: string
  generation: number
  seq: number
  /** `provider`: it stands only for the issues of `providerIds`. */
  coverage: 'page' | 'provider'
  providerIds: ProviderId[]
  request: { page: number; cursor?: string }
  superseded?: true
}

/**
 * Orders reads and drops of the all-visible issue list: a copy whose read token is below a drop token is outdated.
 * Tokens follow the clock, so those of a later run of the back end are greater too.
 */
export type AllVisibleToken = number
