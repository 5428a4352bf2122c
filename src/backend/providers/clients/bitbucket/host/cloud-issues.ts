/*
 * Builds the Bitbucket Cloud requests for issues, each paired with the function that reads its
 * answer. The list combines state and account conditions into one query and sorts by the last
 * update. An answer without the expected body throws, so that it is not mistaken for a missing
 * issue or an empty list.
 */
import type { ProviderIssueRecord } from '#common/providers/provider-records.ts'
import type { IssueFilter, IssueStateFilter } from '#common/providers/search-criteria.ts'
import { path, withQuery } from '#backend/providers/clients/core/addresses.ts'
import { mapReadableRows } from '#backend/providers/clients/core/readable-rows.ts'
import { openIssueStates, toBitbucketIssue } from '../model/cloud-records.ts'
import type { BitbucketIssue, BitbucketPage } from '../model/cloud-wire.ts'
import { anyOf, quote } from './cloud-query.ts'
import { nextPageOf } from './pages.ts'
import { readAt } from './read.ts'
import { cloudRepositoryRoute, type RepositoryName } from './routes.ts'

const closedIssueStates = ['resolved', 'invalid', 'duplicate', 'wontfix', 'closed']

export interface IssueListOptions {
  state?: IssueStateFilter
  /** Lists only the issues that concern this account in one of these ways. */
  concerning?: { accountId: string; filters: readonly IssueFilter[] }
}

const rowKind = { rows: 'Bitbucket issues', key: 'id', scope: { providerId: 'bitbucket' } }

const issuesRoute = (repository: RepositoryName) => `${cloudRepositoryRoute(repository)}/issues`

/**
 * Builds up to two groups of conditions, each joined by OR, and joins the groups by AND. For
 * closed issues that account `x` reported or is assigned, it gives `(state="resolved" OR …) AND
 * (assignee.uuid="x" OR reporter.uuid="x")`.
 */
function issueQuery({ state = 'open', concerning }: IssueListOptions): string | undefined {
  // 'all' has no states, so its group is dropped below and the list is not narrowed by state.
  const states = { open: openIssueStates, closed: closedIssueStates, all: [] }[state]
  const alternatives = [
    states.map((name) => `state=${quote(name)}`),
    concerning?.filters.map(
      (filter) => `${filter === 'author' ? 'reporter' : 'assignee'}.uuid=${quote(concerning.accountId)}`,
    ) ?? [],
  ]
  // Empty groups have to go before `anyOf`, which would turn them into `()`. If none is left, the
  // empty string becomes undefined, so there is no query at all.
  return (
    alternatives
      .filter((conditions) => conditions.length > 0)
      .map(anyOf)
      .join(' AND ') || undefined
  )
}

export const oneIssue = (repository: RepositoryName, number: number | string) =>
  readAt(issuesRoute(repository) + path`/${number}`, (raw: BitbucketIssue | null): ProviderIssueRecord => {
    if (raw === null)
      throw new Error(`Bitbucket returned no issue for ${repository.owner}/${repository.repo}#${number}`)
    return toBitbucketIssue(raw)
  })

/** The issues of a repository, the newest first. */
export const issuesOfRepository = (repository: RepositoryName, options: IssueListOptions, page: number) =>
  readAt(
    withQuery(issuesRoute(repository), { q: issueQuery(options), sort: '-updated_on', pagelen: 100, page }),
    (answer: Partial<BitbucketPage<BitbucketIssue>> | null) => {
      if (!answer?.values) throw new Error(`Bitbucket returned no issues for ${repository.owner}/${repository.repo}`)
      // `next` is null after the last page; the page lookup relies on that to stop handing out
      // cursors.
      return { ...mapReadableRows(answer.values, toBitbucketIssue, rowKind), next: nextPageOf(answer, page) }
    },
  )
