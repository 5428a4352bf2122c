/*
 * Lists the user's merge requests, either across the account by association or within named
 * projects by filter. Both lists first build a mapper from the current user, which also supplies
 * the username for the queries. They then read one page from several sources and merge the rows
 * into models, each merge request once and the latest update first. The account-wide list keeps a
 * JSON cursor with a position per association and handles failed reads itself. The project list
 * passes its readers and its cursor to readScopesPage.
 */
import { toItemAccount } from '#common/providers/models/issue-mappers.ts'
import { ProviderReadUnsupportedError } from '#backend/providers/clients/core/errors.ts'
import type { GitLabAssociation } from '#backend/providers/clients/facade/descriptor.ts'
import { noCursor, type PagedResult } from '#backend/providers/clients/facade/page-cursor.ts'
import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { ProviderPullRequestRecord } from '#common/providers/provider-records.ts'
import { mergeCompleteness } from '#common/providers/reads/merge-completeness.ts'
import type { ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import { isRepositoryList, type PullRequestFilter, type RepositoriesInput } from '#common/providers/search-criteria.ts'
import { failedReadMetadata } from '#backend/providers/clients/core/read-failure.ts'
import type { PullRequestListOptions } from '../git-host/hook-types.ts'
import {
  awaitsReviewOf,
  createSharedParts,
  fromProviderPullRequest,
  toProviderPullRequestStates,
} from '../git-host/pull-request-mapper.ts'
import { readScopesPage } from '../git-host/scope-pages.ts'
import type { GitLabAccess } from './access.ts'

/**
 * A filter without an entry here has no association to read, so listMyMergeRequests skips it.
 */
const associationsByFilter: Partial<Record<PullRequestFilter, GitLabAssociation>> = {
  assignee: 'assigned',
  author: 'authored',
  'review-requested': 'reviewRequested',
}
/**
 * Serves both as the default choice when no filter is given and as the list of names that a cursor
 * may contain.
 */
const associations = Object.values(associationsByFilter)
const cursorType = 'gitlab-associations'

/** Reads a cursor. Empty for any other text, so that every association begins with its first page. */
export function parseAssociationCursor(text: string | undefined): Partial<Record<GitLabAssociation, string>> {
  const { type, cursors } = recordOf(parseJson(text ?? '')) ?? {}
  // The type keeps cursors of other lists out. For example, cursors of { authored: 'abc', other:
  // 'x' } under the right type give { authored: 'abc' }, as only known names with a non-empty text
  // survive.
  const given = type === cursorType ? recordOf(cursors) : undefined
  return Object.fromEntries(
    associations.map((name) => [name, textOf(given?.[name])] as const).filter(([, cursor]) => cursor),
  )
}

function withoutRepeats(records: readonly ProviderPullRequestRecord[]): ProviderPullRequestRecord[] {
  // One merge request can match several associations or filters. A later copy replaces the earlier
  // one but keeps its place, which doesn't matter once toModels has sorted the rows.
  const byId = new Map<string, ProviderPullRequestRecord>()
  for (const record of records) byId.set(record.graphQLId ?? record.id, record)
  return [...byId.values()]
}

async function createMapper(
  access: GitLabAccess,
  { projection, shared = createSharedParts() }: PullRequestListOptions,
) {
  const user = await access.getCurrentUser()
  // The username is part of the queries, so a missing one has to fail. An empty list would look as
  // if there were no merge requests.
  if (!user?.username) throw new Error('GitLab did not say who the current user is')
  const currentAccount = toItemAccount(user)
  const mapping = { projection, currentAccount, shared }
  // Sorting covers only the rows of the current page, so a later page can still contain a more
  // recent update from another source. The sort changes the fresh array of withoutRepeats, not the
  // caller's.
  const toModels = (records: readonly ProviderPullRequestRecord[]) =>
    withoutRepeats(records)
      .sort((a, b) => b.updatedDate.getTime() - a.updatedDate.getTime())
      .map((record) => fromProviderPullRequest(record, access.provider, mapping))
  const awaitsMine = (record: ProviderPullRequestRecord) => awaitsReviewOf(record, ({ id }) => id === user.id)
  return { username: user.username, toModels, awaitsMine }
}

/**
 * Reads the next page of each association that has one. One that fails is read again with the next pages of the others.
 */
export async function listMyMergeRequests(
  access: GitLabAccess,
  options: PullRequestListOptions,
): Promise<PagedResult<PullRequest>> {
  const { api, token } = access
  const { username, toModels, awaitsMine } = await createMapper(access, options)
  const position = parseAssociationCursor(options.cursor)
  const asked = options.filters?.length
    ? options.filters.flatMap((filter) => associationsByFilter[filter] ?? [])
    : associations
  // An empty position means the first page, where everything asked for is read. Later, a missing
  // name means that its list has ended: with { authored: 'x' } only the authored list is read, and
  // the others don't start over.
  const open = [...new Set(asked)].filter((name) => Object.keys(position).length === 0 || position[name])
  const list = { ...access.options, states: toProviderPullRequestStates(options.state), pageSize: options.pageSize }
  // Waits for every read, so that one failure doesn't discard the pages of the others.
  const outcomes = await Promise.allSettled(
    open.map((name) =>
      api.getGitLabPullRequestsForUserAssociation(token, username, name, { ...list, cursor: position[name] }),
    ),
  )
  // Fails only if nothing could be read. The test of the first outcome is needed because every()
  // is true for an empty array, which occurs when no filter has an association.
  if (outcomes[0]?.status === 'rejected' && outcomes.every(({ status }) => status === 'rejected'))
    throw outcomes[0].reason

  // A failed read becomes an empty page, so that pages, outcomes and open keep the same indexes.
  // The code below relies on that.
  const pages = outcomes.map((outcome): PagedResult<ProviderPullRequestRecord> =>
    outcome.status === 'fulfilled'
      ? outcome.value
      : { values: [], metadata: failedReadMetadata({ providerId: token.providerId }, outcome.reason) },
  )
  const metadata = pages.reduce<ProviderReadMetadata | undefined>(
    (merged, page) => mergeCompleteness(merged, page.metadata),
    undefined,
  )
  // A list without further pages is left out, which is how the next call knows that it has ended.
  const cursors = open.flatMap((name, i) => (pages[i]?.paging?.more ? [[name, pages[i].paging.cursor]] : []))
  // Keeps the position that failed, so that the next call asks for the same page again.
  const failed = open.flatMap((name, i) =>
    outcomes[i]?.status === 'rejected' ? [[name, position[name] ?? noCursor]] : [],
  )
  // A failure alone offers no next page. If authored has more and assigned failed, the cursor
  // holds both; if none has more, the failure shows only in the metadata.
  const more = cursors.length > 0
  // Without filters, what the person has reviewed concerns them, too.
  const ownRows = pages.map(({ values }, i) =>
    options.filters?.length && open[i] === 'reviewRequested' ? values.filter(awaitsMine) : values,
  )
  return {
    values: toModels(ownRows.flat()),
    paging: {
      cursor: more
        ? JSON.stringify({ type: cursorType, cursors: Object.fromEntries([...cursors, ...failed]) })
        : noCursor,
      more,
      truncated: metadata !== undefined && metadata.completeness !== 'complete',
    },
    metadata,
  }
}

function namedRepositories({ provider }: GitLabAccess, repos: RepositoriesInput) {
  if (isRepositoryList(repos)) return repos
  throw new ProviderReadUnsupportedError(
    provider.name,
    'the merge requests of a project are read by its path, not by its id.',
  )
}

/** Reads the next page of each project and filter that has one. */
export async function listProjectMergeRequests(
  access: GitLabAccess,
  repos: RepositoriesInput,
  options: PullRequestListOptions,
): Promise<PagedResult<PullRequest>> {
  const { api, token } = access
  const { username, toModels, awaitsMine } = await createMapper(access, options)
  // Holds the query fields for each filter and also decides which filters are supported, since
  // those without an entry are removed below.
  const people: Partial<Record<PullRequestFilter, object>> = {
    author: { authorLogin: username },
    assignee: { assigneeLogins: [username] },
    'review-requested': { reviewRequestedLogin: username },
  }
  // The single undefined stands for one unfiltered read per project. Two projects with two filters
  // make four readers, and without filters two.
  const filters = options.filters?.length
    ? [...new Set(options.filters)].filter((filter) => people[filter])
    : [undefined]
  const list = { ...access.options, states: toProviderPullRequestStates(options.state), pageSize: options.pageSize }
  const readers = namedRepositories(access, repos).flatMap((repo) =>
    filters.map((filter) => {
      const repositoryId = `${repo.namespace}/${repo.name}`
      // The filter is part of the key, because each filter of a project advances through its own
      // pages.
      return {
        key: `${repositoryId} ${filter ?? ''}`,
        scope: { providerId: token.providerId, repositoryId },
        // Rows that don't await the user's review are removed after the read. A page can therefore
        // be short or even empty while its paging still announces more, so the row count says
        // nothing about the end.
        async readPage(cursor?: string) {
          const page = await api.getPullRequestsForRepo(token, repo, { ...list, ...(filter && people[filter]), cursor })
          return filter === 'review-requested' ? { ...page, values: page.values.filter(awaitsMine) } : page
        },
      }
    }),
  )
  // The rows stay provider records until all readers are merged, so that toModels can remove
  // repeats across filters.
  const page = await readScopesPage(readers, options.cursor)
  return { ...page, values: toModels(page.values) }
}
