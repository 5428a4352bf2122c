/** Joins the answers for a task's links: one entry for each item, and the links that could not be resolved. */
import { linkUrlKey, pullRequestIdentityKey } from '#common/providers/addresses/link-keys.ts'
import {
  mergeReadCoverage,
  normalizeReadCoverage,
  restrictReadCoverage,
  type ReadCoverage,
} from '#common/providers/coverage/read-coverage.ts'
import type { ProviderIssueRow, ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { TaskIssueCorrelation, TaskPullRequestCorrelation, UnresolvedLink } from '#common/tasks/correlations.ts'
import type { LinkReadResult } from './link-reads.ts'

export interface ReadLink<Row> {
  link: UnresolvedLink
  result: LinkReadResult<Row>
}

/**
 * Groups the answers by key, in the order in which each key first appears. When two links lead to
 * one item, the first row is kept and the entry lists both addresses.
 */
function assemble<Row>(reads: readonly ReadLink<Row>[], keyOf: (row: Row) => string, listCoverage: ReadCoverage) {
  const entries = new Map<string, { entry: Row; linkUrls: string[] }>()
  for (const { link, result } of reads) {
    if (!result.answer) continue
    const found = entries.get(keyOf(result.answer)) ?? { entry: result.answer, linkUrls: [] }
    entries.set(keyOf(result.answer), found)
    found.linkUrls.push(link.url)
  }
  // A link without an answer is unresolved whether its read failed or found nothing; only the
  // failure makes its provider incomplete.
  const unanswered = reads.filter(({ result }) => !result.answer)
  const scoped = new Set(unanswered.flatMap(({ result }) => result.snapshotScopedProvider ?? []))
  // Gaps in the list matter only if some link could be looked for nowhere else, and then just for
  // the providers of such links.
  const coverage = mergeReadCoverage([
    scoped.size > 0 ? restrictReadCoverage(listCoverage, scoped) : {},
    normalizeReadCoverage({ incompleteProviderIds: unanswered.flatMap(({ result }) => result.failures) }),
  ])
  // Without a failed fetch there is no completeness, and the callers leave that field out.
  return {
    entries: [...entries.values()],
    unresolvedLinks: unanswered.map(({ link: { providerId, url, identifier } }) => ({ providerId, url, identifier })),
    completeness: coverage.fetchFailed ? coverage : undefined,
  }
}

export function assemblePullRequests(
  reads: readonly ReadLink<ProviderPullRequestRow>[],
  listCoverage: ReadCoverage,
): TaskPullRequestCorrelation {
  const keyOf = ({ providerId, pullRequest }: ProviderPullRequestRow) => pullRequestIdentityKey(providerId, pullRequest)
  const { entries, unresolvedLinks, completeness } = assemble(reads, keyOf, listCoverage)
  return {
    pullRequests: entries.map((found) => ({ source: 'attached-link', ...found })),
    unresolvedLinks,
    ...(completeness && { pullRequestCompleteness: completeness }),
  }
}

export const issueKey = ({ issue }: ProviderIssueRow): string => linkUrlKey(issue.url, 'issue')

export function assembleIssues(reads: readonly ReadLink<ProviderIssueRow>[]): TaskIssueCorrelation {
  // Issues are not looked for in a list, so the list coverage is empty and only failed reads
  // count.
  const { entries, unresolvedLinks, completeness } = assemble(reads, issueKey, {})
  // A link that got no answer may still have the key of an issue that another link found. Its
  // address is then added to that entry, and it stays among the unresolved links too.
  const alsoAnswered = (entry: ProviderIssueRow) =>
    unresolvedLinks.flatMap(({ url }) => (linkUrlKey(url, 'issue') === issueKey(entry) ? [url] : []))
  return {
    issues: entries.map(({ entry, linkUrls }) => ({
      source: 'persisted-link',
      entry,
      linkUrls: [...linkUrls, ...alsoAnswered(entry)],
    })),
    unresolvedLinks,
    ...(completeness && { issueCompleteness: completeness }),
  }
}
