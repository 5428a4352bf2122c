/** Keeps a late read of a GitHub issue from overwriting what a later read or a write has stored. */
import { linkUrlKey, providerIdForUrl } from '#common/providers/addresses/link-keys.ts'
import { normalizeDomain } from '#common/providers/addresses/hosts.ts'
import { isGitHubProvider } from '#common/providers/provider-ids.ts'
import type { SqliteConnection } from '#backend/storage/sqlite.ts'
import type { IssueCaptureKey, IssueNodeState, LinkKind } from '#backend/storage/tables/link-rules.ts'
import type { LinkSnapshot, StoredLink } from '#backend/storage/tables/links.ts'

/**
 * Gives the key under which reads of a GitHub issue are ordered, or undefined for other links,
 * which need no such protection. An empty `providerId` is replaced by the provider the address
 * points to.
 */
export function githubIssueCaptureKey(kind: LinkKind, providerId: string, url: string): IssueCaptureKey | undefined {
  const provider = providerId || providerIdForUrl(url)
  if (kind !== 'issue' || !isGitHubProvider(provider)) return undefined
  return { domain: provider === 'github' ? '' : (normalizeDomain(url) ?? ''), linkKey: linkUrlKey(url, 'issue') }
}

/**
 * Makes a node id unique by the domain, because installations number their nodes alike. Ids of the public GitHub, whose
 * domain is empty, stay as they are.
 */
export const qualifyNodeId = (nodeId: string, domain: string): string => (domain ? `${domain}/${nodeId}` : nodeId)

/**
 * The prefix keeps node keys apart from the link keys and `row:` keys in the same fence table.
 */
export const nodeFenceKey = (nodeId: string): string => `node:${nodeId}`

/**
 * Follows a single alias step; an id without an alias is its own canonical id.
 */
function canonicalNodeId(db: SqliteConnection, nodeId: string): string {
  const aliases = db.prepare<{ canonical: string }>('SELECT canonical FROM github_issue_node_aliases WHERE alias = ?')
  return aliases.get(nodeId)?.canonical ?? nodeId
}

/**
 * Compares the node a read found with the stored one, both in canonical form, so that an alias
 * doesn't pass for another issue. Nothing is written here.
 */
export function readIssueNodeState(
  db: SqliteConnection,
  key: IssueCaptureKey,
  snapshot: LinkSnapshot,
  stored: StoredLink | null,
): IssueNodeState {
  const generation = snapshot.githubIssueReadGeneration
  // The node id of an unverified read is ignored, so such a read can't claim that the issue is a
  // different one.
  const read = generation === 'unverified' ? undefined : snapshot.githubIssueNodeId
  const nodeId = read ? canonicalNodeId(db, qualifyNodeId(read, key.domain)) : undefined
  const storedId = stored?.githubIssueNodeId ? canonicalNodeId(db, stored.githubIssueNodeId) : undefined
  // Also true when the link has no stored node id yet.
  const differentNode = nodeId !== undefined && nodeId !== storedId
  // A deleted link stays blocked unless the read brings another node together with a title and a
  // state.
  return {
    ...(nodeId && { nodeId }),
    differentNode,
    missingKnownNode: storedId !== undefined && nodeId === undefined,
    blockedByDeletedLink: stored?.state === 'deleted' && (!differentNode || !snapshot.title || !snapshot.state),
    fence: readCaptureFence(db, key, nodeId, generation, stored?.id),
  }
}

function readCaptureFence(
  db: SqliteConnection,
  { linkKey }: IssueCaptureKey,
  nodeId: string | undefined,
  generation: LinkSnapshot['githubIssueReadGeneration'],
  storedLinkId: string | undefined,
): IssueNodeState['fence'] {
  // Looks under up to three keys: link, node and stored row. A missing one is bound as null, which
  // `IN` doesn't match. `written` leaves out the row key, so it can be lower than `latest`. The
  // aggregates return one row even if nothing matches, which justifies the `!`.
  const fence = db
    .prepare<{ latest: number; written: number; deleted: number }>(
      `SELECT coalesce(max(generation), 0) AS latest,
        coalesce(max(generation) FILTER (WHERE key IN (?1, ?2)), 0) AS written,
        coalesce(max(deleted) FILTER (WHERE key = ?2), 0)
          OR EXISTS (SELECT 1 FROM links WHERE kind = 'issue' AND state = 'deleted' AND github_issue_node_id = ?4) AS deleted
      FROM temp.github_issue_capture_fence WHERE key IN (?1, ?2, ?3)`,
    )
    .get(linkKey, nodeId ? nodeFenceKey(nodeId) : null, storedLinkId ? `row:${storedLinkId}` : null, nodeId ?? null)!
  const deleted = fence.deleted === 1
  // Equal generations pass. With generation 5, `latest` 7 and `written` 4, the read is stale but
  // not superseded by a write. A generation that isn't a number is below no limit.
  const isBelow = (limit: number) => typeof generation === 'number' && generation < limit
  return {
    stale: deleted || generation === 'unverified' || isBelow(fence.latest),
    deleted,
    supersededByWrite: isBelow(fence.written),
  }
}
