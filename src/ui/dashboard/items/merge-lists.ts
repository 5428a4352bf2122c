import { pullRequestIdentityKey, pullRequestLinkKeys } from '#common/providers/addresses/link-keys.ts'
import type { ProviderIssueRow, ProviderPullRequestRow } from '#common/providers/rows.ts'
import { issueKeyOf } from '#ui/providers/data/issues/merge-issue-page.ts'

export interface ProviderLists {
  pullRequests: readonly ProviderPullRequestRow[]
  issues: readonly ProviderIssueRow[]
}

/** All that a pull request can be known by: hosts tell less of it in a list of a whole repository. */
const keysOfPullRequest = ({ providerId, pullRequest }: ProviderPullRequestRow): string[] => [
  pullRequestIdentityKey(providerId, pullRequest),
  ...pullRequestLinkKeys(providerId, pullRequest.url, pullRequest.number),
]

/** The person's own rows come first, and stay as they are: other lists know less of how an item concerns them. */
function mergeRows<Row>(
  own: readonly Row[],
  others: readonly Row[],
  keysOf: (row: Row) => string[],
  withMilestoneOf: (row: Row, other: Row) => Row,
): Row[] {
  const rows: Row[] = []
  const places = new Map<string, number>()
  for (const [index, row] of [...own, ...others].entries()) {
    const keys = keysOf(row)
    const place = keys.map((key) => places.get(key)).find((each) => each !== undefined)
    if (place === undefined) {
      for (const key of keys) places.set(key, rows.length)
      rows.push(row)
    } else if (index >= own.length) rows[place] = withMilestoneOf(rows[place]!, row)
  }
  return rows
}

/** Adds what a listing of whole repositories has to the lists of the person's own items. */
export function mergeRepositoryLinks(own: ProviderLists, repository: ProviderLists): ProviderLists {
  return {
    pullRequests: mergeRows(own.pullRequests, repository.pullRequests, keysOfPullRequest, (row, { pullRequest }) =>
      row.pullRequest.milestone || !pullRequest.milestone
        ? row
        : { ...row, pullRequest: { ...row.pullRequest, milestone: pullRequest.milestone } },
    ),
    issues: mergeRows(
      own.issues,
      repository.issues,
      (row) => [issueKeyOf(row)],
      (row, { issue }) =>
        row.issue.milestone || !issue.milestone ? row : { ...row, issue: { ...row.issue, milestone: issue.milestone } },
    ),
  }
}
