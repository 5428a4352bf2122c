/** What lists do in the same way for issues and pull requests. */
import type { Issue } from '#common/providers/models/issue.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderIssueRow, ProviderPullRequestRow, ProviderRow } from '#common/providers/rows.ts'
import { toIssueRows, type IssueRowOptions } from './issue-rows.ts'
import type { NormalizedRows } from './model-fields.ts'
import { toPullRequestRows } from './pull-request-rows.ts'

export interface RowKind<Model, Row> {
  toRows(models: readonly Model[], providerId: ProviderId, options?: IssueRowOptions): Promise<NormalizedRows<Row>>
  keyOf: (row: Row) => string
}

export const issueKind: RowKind<Issue, ProviderIssueRow> = {
  toRows: toIssueRows,
  keyOf: ({ providerId, issue }) => `${providerId} ${issue.url}`,
}

export const pullRequestKind: RowKind<PullRequest, ProviderPullRequestRow> = {
  toRows: async (models, providerId, options) => toPullRequestRows(models, providerId, options?.viewer),
  keyOf: ({ providerId, pullRequest }) => `${providerId} ${pullRequest.url}`,
}

export const asCarried = <Row extends ProviderRow>(row: Row): Row => (row.carried ? row : { ...row, carried: true })

/**
 * Joins lists. Each item appears once, at its first place. Its first row is kept, unless that was carried and a later
 * one was read.
 */
export function joinRows<Row extends ProviderRow>(keyOf: (row: Row) => string, ...lists: (readonly Row[])[]): Row[] {
  const joined = new Map<string, Row>()
  for (const row of lists.flat()) {
    const key = keyOf(row)
    const known = joined.get(key)
    if (!known || (known.carried && !row.carried)) joined.set(key, row)
  }
  return [...joined.values()]
}
