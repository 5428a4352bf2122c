/*
 * Types the requests that change connections to git hosts and trackers, write pull requests and
 * issues through them, and fetch comments, images and avatars. Each key of the interface is a
 * request name, and its function type gives the arguments and the answer as a plain value. Calls
 * that alter which connections exist or are shown answer with the shared base ConnectionChange,
 * alone or widened, so a caller can look for the same optional token after any of them.
 * Registering and moving a self-hosted connection answer with a RegistrationResult instead. All
 * imports are type-only, so nothing here remains at run time.
 */
import type {
  AutolinkAnswer,
  AutolinkRequest,
  IssueCommentsAnswer,
  IssueCommentsRequest,
  ProviderImage,
  ProviderImageRequest,
} from '#common/providers/item-texts.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type {
  PullRequestCreateCapabilityResult,
  PullRequestWriteIdentity,
  PullRequestWriteTargetResult,
} from '#common/providers/pull-request-writes.ts'
import type { RepoList } from '#common/providers/read-answers.ts'
import type { AllVisibleToken } from '#common/providers/read-health.ts'
import type { MoveRequest, RegistrationRequest, RegistrationResult } from '#common/providers/registration.ts'
import type { VisibilityScope } from '#common/providers/visibility/visibility-scope.ts'
import type { VisibilityHolder, VisibilitySnapshot } from '#common/providers/visibility/visibility-snapshot.ts'
import type {
  IssueDeleteRequest,
  IssueWriteAnswer,
  IssueWriteRequest,
  PullRequestWriteAnswer,
  PullRequestWriteRequest,
  WriteTarget,
} from '#common/providers/write-requests.ts'

/** The outcome of a change to a connection. The token is absent when nothing changed. */
interface ConnectionChange {
  /**
   * Test for presence before use. Disconnecting, choosing the primary or read connection and
   * setting visibility all carry it through this one member, and a call that leaves everything as
   * it was still answers an object, just without the token.
   */
  allVisibleDropToken?: AllVisibleToken
}

/**
 * Shared by both ways of disconnecting, by provider and by single connection, so callers can
 * handle the two answers with the same code. It inherits the optional token, which can therefore
 * be absent here as well.
 */
interface Removal extends ConnectionChange {
  /**
   * The literal has no false counterpart in this type, so a removal that fails can't be described
   * by this answer, and testing the member narrows nothing.
   */
  ok: true
  /**
   * Names the connection concerned. A caller of 'provider.disconnect' passes just a provider id,
   * so it learns the token id from here; 'provider.disconnectConnection' was given one by its
   * caller.
   */
  tokenId: string
  /** Set when the account cloud may still hold the token. */
  remoteCleanupPending?: true
}

/** Connections to git hosts and trackers, writes through them, and the comments and images of their items. */
export interface ProviderActionSignatures {
  'provider.listProviders': (options?: { forceRefresh?: boolean }) => ProviderSummary[]
  'provider.registerSelfHosted': (request: RegistrationRequest) => RegistrationResult
  'provider.moveSelfHostedConnection': (request: MoveRequest) => RegistrationResult
  'provider.getCredentialRecovery': () => { id: string } | null
  'provider.disconnect': (providerId: ProviderId) => Removal
  'provider.disconnectConnection': (providerId: ProviderId, tokenId: string) => Removal
  'provider.prepareReconnect': (
    providerId: ProviderId,
    redirectUri: string,
    tokenId?: string | null,
    expectedEpoch?: string | null,
  ) => { url: string } | { error: string }
  /** Answers the providers whose reconnect was waiting for the person's return. */
  'provider.resolveConnectReturn': () => ProviderId[]
  'provider.setPrimaryConnection': (providerId: ProviderId, tokenId: string) => ConnectionChange
  /** Null goes back to the primary connection. */
  'provider.setReadConnection': (providerId: ProviderId, tokenId: string | null) => ConnectionChange
  'provider.getProviderVisibility': () => VisibilitySnapshot
  /** `base` is the scope at which the person was looking. */
  'provider.setProviderVisibility': (
    providerId: ProviderId,
    hidden: VisibilityScope,
    base: VisibilityScope,
    holder: VisibilityHolder,
  ) => ConnectionChange & { visibility: VisibilitySnapshot }

  'provider.getPullRequestCreateCapability': (request: WriteTarget) => PullRequestCreateCapabilityResult
  'provider.resolvePullRequestWriteTarget': (
    request: WriteTarget & PullRequestWriteIdentity,
  ) => PullRequestWriteTargetResult
  'provider.writePullRequest': (request: PullRequestWriteRequest) => PullRequestWriteAnswer
  'provider.listIssueWriteRepositories': (connectionId: string) => Pick<RepoList, 'repos' | 'warnings' | 'fetchFailed'>
  'provider.writeIssue': (request: IssueWriteRequest) => IssueWriteAnswer
  'provider.deleteIssue': (request: IssueDeleteRequest) => IssueWriteAnswer

  'provider.resolveProviderAutolinks': (request: AutolinkRequest) => AutolinkAnswer
  'provider.getIssueComments': (request: IssueCommentsRequest) => IssueCommentsAnswer
  'provider.getIssueCommentsReadKeys': (providerIds: ProviderId[]) => string[]
  'provider.getProviderImage': (request: ProviderImageRequest) => ProviderImage | null
  'provider.getProviderAvatar': (url: string) => { dataUrl: string } | null
}
