/*
 * Recognizes issue and pull request addresses on one test host with a single regular expression
 * and answers the link rules from its parts. The rules that aren't set here come from
 * `plainLinkRules`. `readIssueNodeState` doesn't parse addresses: it compares a snapshot with the
 * stored link and with generations read from a temporary table.
 */
import type { SqliteConnection } from '#backend/storage/sqlite.ts'
import { plainLinkRules, type LinkRules } from '../link-rules.ts'

/**
 * Rules for the addresses of a GitHub at `https://github.test`, with the fence that keeps late reads of issues from
 * being stored.
 */
export const testLinkRules: LinkRules = {
  ...plainLinkRules,
  parseProviderItemUrl(url) {
    const item = itemOf(url)
    return item && { owner: item.owner, repo: item.repo, kind: item.kind, identifier: item.number }
  },
  // The kind that the address shows wins over the given one, and 'url' remains when neither is
  // known.
  resolveLinkKind: (kind, item) => item?.kind ?? kind ?? 'url',
  linkUrlKey: (url) => url.replace(/\/$/, '').toLowerCase(),
  issueIdentity(url) {
    const item = itemOf(url)
    return item?.kind === 'issue' ? `${item.owner}/${item.repo}/${item.number}`.toLowerCase() : null
  },
  issueAddressScope: (_provider, url) => itemOf(url)?.owner ?? null,
  providerIdForUrl: (url) => (itemOf(url) ? 'github' : null),
  isIssueMoveProvider: (provider) => provider === 'github',
  issueState: (_provider, state, category) => category ?? state.toLowerCase(),
  githubIssueCaptureKey: (kind, provider, url) =>
    kind === 'issue' && provider === 'github' ? { domain: 'github.test', linkKey: url } : undefined,
  readIssueNodeState(db, { domain }, snapshot, stored) {
    const { githubIssueNodeId, githubIssueReadGeneration: generation, title, state } = snapshot
    // A snapshot without any generation still counts here; only a missing node id or 'unverified'
    // rules it out.
    const isTrusted = githubIssueNodeId !== undefined && generation !== 'unverified'
    const nodeId = isTrusted ? `${domain}:${githubIssueNodeId}` : undefined
    const known = stored?.githubIssueNodeId ?? null
    const differentNode = nodeId !== undefined && nodeId !== known
    const written = fenceOf(db, `node:${nodeId}`)
    // The fences of the node and of the stored row both count for `stale`, but only the node's for
    // `supersededByWrite`. With node 3 and row 5, a read of generation 4 is stale, yet not
    // superseded.
    const highest = Math.max(written.generation, fenceOf(db, `row:${stored?.id}`).generation)
    const deleted = written.deleted === 1
    return {
      ...(nodeId !== undefined && { nodeId }),
      differentNode,
      missingKnownNode: known !== null && nodeId === undefined,
      blockedByDeletedLink: stored?.state === 'deleted' && (!differentNode || !title || !state),
      fence: {
        deleted,
        stale: deleted || generation === 'unverified' || (generation !== undefined && generation < highest),
        supersededByWrite: typeof generation === 'number' && generation < written.generation,
      },
    }
  },
}

function itemOf(url: string) {
  const match = /^https:\/\/github\.test\/([^/]+)\/([^/]+)\/(issues|pull)\/(\d+)/i.exec(url)
  if (!match) return undefined
  const [, owner = '', repo = '', kind, number = ''] = match
  return { owner, repo, number, kind: kind === 'pull' ? ('pr' as const) : ('issue' as const) }
}

/**
 * A key without a row reads as generation 0 and not deleted, so it holds back no numbered read
 * from 0 upwards.
 */
function fenceOf(db: SqliteConnection, key: string) {
  const row = db
    .prepare<{ generation: number; deleted: number }>(
      'SELECT generation, deleted FROM temp.github_issue_capture_fence WHERE key = ?',
    )
    .get(key)
  return row ?? { generation: 0, deleted: 0 }
}
