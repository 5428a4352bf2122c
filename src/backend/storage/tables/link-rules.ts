import type { SqliteConnection } from '../sqlite.ts'
import type { LinkSnapshot, StoredLink } from './links.ts'

export type LinkKind = 'issue' | 'pr' | 'url' | 'artifact'

/** The item on a git host to which an address leads. */
export interface ProviderItem {
  owner?: string
  repo?: string
  kind?: 'issue' | 'pr'
  identifier?: string
}

/** Identifies a GitHub issue for the fences that keep late reads of it from being stored. */
export interface IssueCaptureKey {
  domain: string
  /** A key that is the same for every address of the issue. */
  linkKey: string
}

/** How a snapshot of a GitHub issue relates to what is known about the issue. */
export interface IssueNodeState {
  /** The present node id of the issue in the snapshot. */
  nodeId?: string
  differentNode: boolean
  missingKnownNode: boolean
  blockedByDeletedLink: boolean
  fence: { stale: boolean; deleted: boolean; supersededByWrite: boolean }
}

/** What the tables of links need to know about providers' addresses and items. */
export interface LinkRules {
  parseProviderItemUrl(url: string, providerId?: string): ProviderItem | undefined
  /** `kind` is what the caller takes the link for. */
  resolveLinkKind(kind: LinkKind | undefined, item: ProviderItem | undefined): LinkKind
  /** A key that is the same for all addresses of one item. */
  linkUrlKey(url: string, kind: LinkKind): string
  /**
   * A key that is the same for all addresses of one issue, whatever the provider. Its last segment is the issue's own
   * key.
   */
  issueIdentity(url: string, providerId?: string): string | null
  /** The repository or project that the issue belongs to. */
  issueAddressScope(providerId: string, url: string): string | null
  providerIdForUrl(url: string): string | null
  /** Whether the provider's issues can move to another address. */
  isIssueMoveProvider(providerId: string): boolean
  /** Translates the provider's word for a state into the one that is used for all providers. */
  issueState(providerId: string, state: string, category: string | undefined): string
  /** The issue's key; undefined for anything but a GitHub issue. */
  githubIssueCaptureKey(kind: LinkKind, providerId: string, url: string): IssueCaptureKey | undefined
  readIssueNodeState(
    db: SqliteConnection,
    key: IssueCaptureKey,
    snapshot: LinkSnapshot,
    stored: StoredLink | null,
  ): IssueNodeState
}

/** Rules for a database that is opened without knowledge of any provider: every address is an item of its own. */
export const plainLinkRules: LinkRules = {
  parseProviderItemUrl: () => undefined,
  resolveLinkKind: (kind) => kind ?? 'url',
  linkUrlKey: (url) => url,
  issueIdentity: () => null,
  issueAddressScope: () => null,
  providerIdForUrl: () => null,
  isIssueMoveProvider: () => false,
  issueState: (_providerId, state) => state,
  githubIssueCaptureKey: () => undefined,
  readIssueNodeState: () => {
    throw new Error('Only a GitHub issue has a node')
  },
}
