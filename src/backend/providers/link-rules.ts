import type { LinkRules } from '#backend/storage/tables/link-rules.ts'
import {
  issueAddressScope,
  issueIdentity,
  linkUrlKey,
  parseItemLink,
  providerIdForUrl,
} from '#common/providers/addresses/link-keys.ts'
import { normalizeIssueState } from '#common/providers/models/issue-state.ts'
import { isJiraProvider } from '#common/providers/provider-ids.ts'
import { githubIssueCaptureKey, readIssueNodeState } from './issue-node-state.ts'

/** The rules by which the stored links of tasks recognise the providers' addresses. */
export const providerLinkRules: LinkRules = {
  githubIssueCaptureKey,
  readIssueNodeState,
  parseProviderItemUrl(url, providerId) {
    const item = parseItemLink(url, providerId)
    return item && { ...item, kind: item.kind === 'url' ? undefined : item.kind }
  },
  resolveLinkKind: (kind, item) => (kind === 'artifact' ? kind : (item?.kind ?? kind ?? 'url')),
  linkUrlKey,
  issueIdentity,
  issueAddressScope,
  providerIdForUrl: (url) => providerIdForUrl(url) ?? null,
  // An issue gets a new key, and with it a new address, when it moves to another project or team.
  isIssueMoveProvider: (providerId) => isJiraProvider(providerId) || providerId === 'linear',
  issueState: (_providerId, state, category) => (state === 'deleted' ? state : normalizeIssueState(state, category)),
}
