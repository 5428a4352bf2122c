import type { SqliteConnection } from '../sqlite.ts'
import type { LinkSnapshot, StoredLink } from './links.ts'

export type LinkKind = 'issue' | 'pr' | 'url' | 'artifact'

/** What an address shows of an item on a git host. */
export interface ProviderItem {
  owner?: string
  repo?: string
  kind?: 'issue' | 'pr'
  identifier?: string
}

/** Names a GitHub issue to the capture fence. */
export interface IssueCaptureKey {
  domain: string
  /** Equal for every address of the issue. */
  linkKey: string
}

/** How a snapshot of a GitHub issue stands to what is known of the issue already. */
export interface IssueNodeState {
  /** The issue that the snapshot shows, in its present form. */
  nodeId?: string
  differentNode: boolean
  missingKnownNode: boolean
  blockedByDeletedLink: boolean
  fence: { stale: boolean; deleted: boolean; supersededByWrite: boolean }
}

/** What the links must know of the providers' addresses and items. */
export interface LinkRules {
  parseProviderItemUrl(url: string, providerId?: string): ProviderItem | undefined
  /** `kind` is what the caller takes the link for. */
  resolveLinkKind(kind: LinkKind | undefined, item: ProviderItem | undefined): LinkKind
  /** Equal for two addresses of one item. */
  linkUrlKey(url: string, kind: LinkKind): string
  /** Equal for two addresses of one issue, whatever the provider; its last segment is the issue's own key. */
  issueIdentity(url: string, providerId?: string): string | null
  /** The repository or project that the issue belongs to. */
  issueAddressScope(providerId: string, url: string): string | null
  providerIdForUrl(url: string): string | null
  /** Its issues can move to another address. */
  isIssueMoveProvider(providerId: string): boolean
  /** The provider's word for the state as the word that all providers share. */
  issueState(providerId: string, state: string, category: string | undefined): string
  /** Undefined for what is no GitHub issue. */
  githubIssueCaptureKey(kind: LinkKind, providerId: string, url: string): IssueCaptureKey | undefined
  readIssueNodeState(
    db: SqliteConnection,
    key: IssueCaptureKey,
    snapshot: LinkSnapshot,
    stored: StoredLink | null,
  ): IssueNodeState
}

/** For a database that is opened without knowledge of any provider: every address is an item of its own. */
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
