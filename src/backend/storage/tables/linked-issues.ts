import { parseJson } from '#common/json/read.ts'
import type { TableContext } from '../table-context.ts'
import { readSyncReferences, type SyncReference } from '#common/tasks/link-facts.ts'
import type { LinkRules } from './link-rules.ts'

/** An issue that has moved: its new address, and the key that it had before. */
export interface IssueMove {
  providerId: string
  url: string
  redirectedFrom: string
}

export interface LinkedGitHubIssue {
  id: string
  url: string
  provider: string
  state: string | null
  /** The issue's present node id; null while it is unknown. */
  nodeId: string | null
}

/** The issues that tasks are linked to. */
export interface LinkedIssueStore {
  listIssueMoves(): IssueMove[]
  /** The GitHub issues with which each linked Linear issue says it is synchronised. */
  listLinearSyncClaims(): { url: string; syncedWith: SyncReference[] }[]
  /** The linked issues of one provider, or without it those of GitHub and every GitHub Enterprise. */
  listLinkedGitHubIssues(provider?: string): LinkedGitHubIssue[]
  /** Notes that the node id of an issue has changed. */
  recordIssueNodeAlias(alias: string, canonical: string): void
  /**
   * Makes reads of these issues that began before `generation` outdated. With `deleted` the issues are gone: their
   * links must have that state already, because no later read counts.
   */
  raiseIssueFence(keys: string[], generation: number, deleted?: boolean): void
}

export function createLinkedIssueStore({ db, transaction }: TableContext, rules: LinkRules): LinkedIssueStore {
  // Lives as long as the connection, like the generations that it holds.
  db.exec(`CREATE TEMP TABLE IF NOT EXISTS github_issue_capture_fence (
    key TEXT PRIMARY KEY NOT NULL, generation INTEGER NOT NULL, deleted INTEGER NOT NULL DEFAULT 0)`)
  const raiseFence = db.prepare(`
    INSERT INTO temp.github_issue_capture_fence (key, generation, deleted) VALUES (?, ?, ?)
    ON CONFLICT DO UPDATE SET generation = max(generation, excluded.generation), deleted = max(deleted, excluded.deleted)`)

  const boundIssues = `kind = 'issue' AND EXISTS (SELECT 1 FROM task_links WHERE link_id = links.id)`
  const selectMoved = db.prepare<{ provider: string; url: string; movedToUrl: string }>(`
    SELECT provider, url, moved_to_url AS movedToUrl FROM links
    WHERE ${boundIssues} AND moved_to_url IS NOT NULL AND moved_to_identifier IS NOT NULL ORDER BY url`)
  const selectSynced = db.prepare<{ url: string; syncedWith: string }>(`
    SELECT url, synced_with AS syncedWith FROM links
    WHERE ${boundIssues} AND provider IN ('linear', '') AND synced_with IS NOT NULL ORDER BY url`)
  const selectGitHub = db.prepare<LinkedGitHubIssue>(`
    SELECT id, url, provider, state, coalesce(canonical, github_issue_node_id) AS nodeId
    FROM links LEFT JOIN github_issue_node_aliases ON alias = github_issue_node_id
    WHERE ${boundIssues} AND provider IN (SELECT value FROM json_each(?)) ORDER BY url`)
  const addAlias = db.prepare(`
    INSERT INTO github_issue_node_aliases (alias, canonical) VALUES (?, ?)
    ON CONFLICT DO UPDATE SET canonical = excluded.canonical`)
  const moveAliases = db.prepare('UPDATE github_issue_node_aliases SET canonical = ? WHERE canonical = ?')
  const dropAlias = db.prepare('DELETE FROM github_issue_node_aliases WHERE alias = ?')

  return {
    listIssueMoves: () =>
      selectMoved.all().flatMap(({ provider, url, movedToUrl }) => {
        const providerId = provider || rules.providerIdForUrl(url)
        if (!providerId) return []
        const scope = rules.issueAddressScope(providerId, url)
        if (scope === null || scope !== rules.issueAddressScope(providerId, movedToUrl)) return []
        const redirectedFrom = rules.issueIdentity(url, providerId)?.split('/').at(-1)
        return redirectedFrom ? [{ providerId, url: movedToUrl, redirectedFrom }] : []
      }),
    listLinearSyncClaims: () =>
      selectSynced.all().flatMap(({ url, syncedWith: stored }) => {
        const syncedWith = readSyncReferences(parseJson(stored))
        return syncedWith ? [{ url, syncedWith }] : []
      }),
    listLinkedGitHubIssues(provider) {
      const providers = provider === undefined ? ['github', 'githubEnterprise'] : [provider]
      // An address without a provider was read as one of the public GitHub.
      return selectGitHub.all(JSON.stringify(providers.includes('github') ? [...providers, ''] : providers))
    },
    recordIssueNodeAlias(alias, canonical) {
      if (alias === canonical) return
      transaction(() => {
        // A reader looks up one step only, so every alias names the present node, which is itself no alias.
        dropAlias.run(canonical)
        moveAliases.run(canonical, alias)
        addAlias.run(alias, canonical)
      })
    },
    raiseIssueFence(keys, generation, deleted = false) {
      for (const key of keys) raiseFence.run(key, generation, deleted ? 1 : 0)
    },
  }
}

/** An issue of any tracker, with what is needed for pairing it with its synchronised copy. */
export interface SyncableIssue {
  providerId: string
  issue: {
    identifier: string
    repoOwner?: string | null
    repoName?: string | null
    syncedWith?: SyncReference[] | null
  }
}

/**
 * Pairs each Linear issue with the GitHub issue with which it is synchronised. An issue that names several, or that
 * another one names too, is paired with none.
 */
export function matchLinearSyncedIssues<Entry extends SyncableIssue>(entries: Entry[]): Map<Entry, Entry[]> {
  const claiming = entries.filter(({ providerId, issue }) => providerId === 'linear' && issue.syncedWith?.length)
  if (claiming.length === 0) return new Map()
  const byCoordinates = Map.groupBy(entries, coordinatesOf)

  const targets = new Map(
    claiming.map((entry) => [
      entry,
      entry.issue.syncedWith!.flatMap((reference) => {
        const named = reference.number === null ? [] : (byCoordinates.get(referenceCoordinates(reference)) ?? [])
        return named.length === 1 ? named : []
      }),
    ]),
  )
  const claims = Map.groupBy([...targets.values()].flat(), (target) => target)
  return new Map(
    [...targets].filter(
      ([entry, [target]]) => entry.issue.syncedWith!.length === 1 && target && claims.get(target)!.length === 1,
    ),
  )
}

function coordinatesOf({ providerId, issue }: SyncableIssue): string | undefined {
  const number = /^#?(\d+)$/.exec(issue.identifier)?.[1]
  // A sync names no host, so an issue of GitHub Enterprise counts like one of the public GitHub.
  if (!providerId.startsWith('github') || !number || !issue.repoOwner || !issue.repoName) return undefined
  return `${issue.repoOwner}/${issue.repoName}#${number}`.toLowerCase()
}

const referenceCoordinates = ({ owner, repo, number }: SyncReference) => `${owner}/${repo}#${number}`.toLowerCase()
