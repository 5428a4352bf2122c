/*
 * Builds the Bitbucket Cloud requests for pull requests, each paired with the function that reads
 * its answer. Reads by number share `byNumber`, and the paged lists share `listOf`, which joins
 * state, people or repository conditions and text into one query. The `fields` parameter decides
 * what an answer holds, so a mapper or caller that needs another field may need it added there.
 * Answers without a list of values throw, except for the pull requests of a commit, where that
 * means the result is not known yet.
 */
import type { ProviderPage, ProviderPullRequestRecord } from '#common/providers/provider-records.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path, withQuery } from '#backend/providers/clients/core/addresses.ts'
import { clampPageSize } from '#backend/providers/clients/core/paging.ts'
import { mapReadableRows } from '#backend/providers/clients/core/readable-rows.ts'
import type { PullRequestListInput } from '#backend/providers/clients/facade/descriptor.ts'
import { providerStates, toBitbucketPullRequest } from '../model/cloud-records.ts'
import type { BitbucketPage, BitbucketPullRequest } from '../model/cloud-wire.ts'
import { anyOf, quote, stateClause, textClause } from './cloud-query.ts'
import { listPage } from './pages.ts'
import { type BitbucketRead, readAt } from './read.ts'
import { cloudCommitRoute, cloudRepositoryRoute, type RepositoryName } from './routes.ts'

/** The longest page that Bitbucket accepts. */
export const mostPullRequestsPerPage = 50

/**
 * A leading `+` adds a field to those that Bitbucket sends by default. Lists leave out reviewers
 * and participants unless they are asked for.
 */
const peopleFields = '+values.reviewers,+values.participants'
const listFields =
  '+values.participants,+values.destination.repository.links.clone.*,+values.source.repository.links.clone.*'
const fieldsOfCommitLinks =
  '+values.*,+values.destination.repository,+values.destination.branch.*,+values.destination.commit.*,+values.source.repository.*,+values.source.branch.*,+values.source.commit.*'
/**
 * Without a leading `+` these fields replace the default ones, which keeps the answer small.
 * `values.id` and `next` must stay: `byNumber` matches records by the id and notices a partial
 * page by `next`.
 */
const etagFields = [
  'values.id',
  'values.state',
  'values.draft',
  'values.updated_on',
  'values.source.commit.hash',
  'next',
]
/**
 * Added only when the caller includes 'reviewDecision', since a review can change without touching
 * the fields above.
 */
const reviewEtagFields = [
  'values.author.uuid',
  'values.participants.user.uuid',
  'values.participants.approved',
  'values.participants.state',
  'values.participants.participated_on',
  'values.reviewers.uuid',
]

const rowKind = { rows: 'Bitbucket pull requests', key: 'id', scope: { providerId: 'bitbucket' } }

const nameOf = ({ owner, repo }: RepositoryName) => `${owner}/${repo}`

export const pullRequestsRoute = (repository: RepositoryName): string =>
  `${cloudRepositoryRoute(repository)}/pullrequests`

type Listed = Partial<BitbucketPage<BitbucketPullRequest>> | null

export const onePullRequest = (repository: RepositoryName, number: number | string) =>
  readAt(
    withQuery(pullRequestsRoute(repository) + path`/${number}`, { fields: peopleFields }),
    (raw: BitbucketPullRequest | null) => {
      if (raw === null) throw new Error(`Bitbucket returned no pull request for ${nameOf(repository)}#${number}`)
      return toBitbucketPullRequest(raw)
    },
  )

/** Reads pull requests by their numbers, and answers one entry for each in the same order. */
function byNumber(
  repository: RepositoryName,
  numbers: readonly number[],
  fields: string,
): BitbucketRead<(BitbucketPullRequest | undefined)[]> {
  // All numbers have to fit on one page, as no second page is read. 50 numbers pass; 51 throw
  // while the request is being built, before anything is sent. An empty list would give `id IN
  // ()`, so the lookups answer it themselves without a request.
  if (numbers.length > mostPullRequestsPerPage) {
    throw new Error(`Cannot read more than ${mostPullRequestsPerPage} Bitbucket pull requests in one request`)
  }
  const query = {
    q: `id IN (${numbers.map(Number).join(',')})`,
    fields,
    pagelen: numbers.length,
    // Without them only open ones are listed.
    state: Object.keys(providerStates),
  }
  return readAt(withQuery(pullRequestsRoute(repository), query), (answer: Listed) => {
    if (!answer?.values) throw new Error(`Bitbucket returned no pull requests for ${nameOf(repository)}`)
    // The page is as long as the list of numbers, so a further page is not expected. Ignoring one
    // would report existing pull requests as missing.
    if (answer.next) throw new Error(`Bitbucket returned a partial page of ${nameOf(repository)}`)
    // The answer need not follow the order of the numbers and leaves out unknown ones, so records
    // are matched by id. For 7, 3, 9 and an answer with 3 and 7, the result is 7, 3, undefined. A
    // repeated number gets the same record twice.
    const found = new Map(answer.values.map((raw) => [raw.id, raw]))
    return numbers.map((number) => found.get(number))
  })
}

export function pullRequestsByNumber(repository: RepositoryName, numbers: readonly number[]) {
  // Reuses the route and wraps the reader, because `pullRequestChanges` needs the raw records of
  // the same read. Entries without a record stay undefined, which keeps the positions in line with
  // the numbers.
  const { route, read } = byNumber(repository, numbers, peopleFields)
  return readAt(route, (answer) => read(answer).map((raw) => raw && toBitbucketPullRequest(raw)))
}

/** Reads only the fields by which changes are noticed. */
export const pullRequestChanges = (
  repository: RepositoryName,
  numbers: readonly number[],
  etagIncludes: readonly string[] = [],
) =>
  byNumber(
    repository,
    numbers,
    [...etagFields, ...(etagIncludes.includes('reviewDecision') ? reviewEtagFields : [])].join(','),
  )

/** The pull requests of several branches in every state, the newest first. */
export function pullRequestsOfBranches(repository: RepositoryName, branches: readonly string[], pageSize: number) {
  // The brackets from `anyOf` matter: without them the state condition would apply only to the
  // last branch. For `a` and `b` this gives `(source.branch.name="a" OR source.branch.name="b")`.
  const ofBranches = anyOf(branches.map((branch) => `source.branch.name=${quote(branch)}`))
  const query = {
    q: `${ofBranches} AND ${stateClause(['OPEN', 'MERGED', 'CLOSED'])}`,
    sort: '-updated_on',
    pagelen: Math.min(pageSize, mostPullRequestsPerPage),
    fields: peopleFields,
  }
  return readAt(withQuery(pullRequestsRoute(repository), query), (answer: Listed) => {
    if (!answer?.values)
      throw new Error(`Bitbucket returned no pull requests for ${nameOf(repository)}:${branches.join()}`)
    // `hasMore` covers the whole page, not one branch. A caller that asked for several branches
    // cannot tell whose pull requests were cut off and has to ask for each alone.
    return { values: answer.values.map(toBitbucketPullRequest), hasMore: Boolean(answer.next) }
  })
}

/**
 * The pull request of a commit that changed last, or null. Undefined while Bitbucket is still indexing the repository.
 */
export const pullRequestOfCommit = (repository: RepositoryName, sha: string) =>
  readAt(
    withQuery(`${cloudCommitRoute(repository, sha)}/pullrequests`, { fields: fieldsOfCommitLinks }),
    (answer: { values?: BitbucketPullRequest[]; repo_indexed?: boolean } | null) => {
      // Only an explicit false counts as still indexing; an answer that lacks the flag is read as
      // usual. Keep undefined and null apart, as null says that the commit has no pull request.
      if (!answer?.values || answer.repo_indexed === false) return undefined
      // Sorts a copy by the last update, the newest first, and takes its head. An empty list
      // leaves `latest` undefined and so answers null.
      const [latest] = answer.values.toSorted((a, b) => Date.parse(b.updated_on) - Date.parse(a.updated_on))
      return latest ? toBitbucketPullRequest(latest) : null
    },
  )

/**
 * Joins the conditions by AND, so `condition` has to come in its own brackets if it contains OR.
 * Undefined or empty parts are dropped. Without states in the input, `stateClause` asks for open
 * pull requests.
 */
function listOf(
  route: string,
  input: PullRequestListInput,
  condition: string | undefined,
): BitbucketRead<ProviderPage<ProviderPullRequestRecord[]>> {
  const query = {
    page: input.page,
    fields: listFields,
    pagelen: clampPageSize(input.pageSize, mostPullRequestsPerPage, mostPullRequestsPerPage),
    q: [stateClause(input.states), condition, textClause(input.query)].filter(Boolean).join(' AND '),
  }
  // The rows pass through unchanged here, because `mapReadableRows` converts them below, where
  // `rowKind` tells it what they are.
  const page = listPage(route, query, (raw: BitbucketPullRequest) => raw)
  return readAt(page.route, (answer) => {
    const { data, pageInfo } = page.read(answer)
    return { ...mapReadableRows(data, toBitbucketPullRequest, rowKind), pageInfo }
  })
}

/**
 * Filters for a repository's pull requests. `authorLogin` and `reviewerId` are account ids. With `useOrFilter`, one of
 * them is enough.
 */
export type RepositoryFilters = PullRequestListInput & { useOrFilter?: boolean }

export function pullRequestsOfRepository(repository: RepositoryName, filters: RepositoryFilters) {
  const { reviewerId, authorLogin, useOrFilter } = filters
  const people = [
    reviewerId && `reviewers.uuid=${quote(reviewerId)}`,
    authorLogin && `author.uuid=${quote(authorLogin)}`,
  ]
  // A person who is not given adds no condition. With reviewer `r`, author `a` and `useOrFilter`,
  // this gives `reviewers.uuid="r" OR author.uuid="a"`.
  const condition = people.filter(Boolean).join(useOrFilter ? ' OR ' : ' AND ')
  // The brackets keep an OR from escaping into the state and text conditions. Without people the
  // condition stays an empty string, not `()`, and `listOf` drops it.
  return listOf(pullRequestsRoute(repository), filters, condition && `(${condition})`)
}

/** The pull requests that a person opened in a workspace. */
export function pullRequestsOfAuthor(
  workspace: string,
  userId: string,
  input: PullRequestListInput,
  repos: readonly RepositoryInput[] = [],
) {
  const sources = repos.map(({ namespace, name }) => `source.repository.full_name = ${quote(`${namespace}/${name}`)}`)
  // Without repositories there is no condition, so the list covers the whole workspace. `anyOf`
  // must not see an empty list, since it would answer `()`.
  return listOf(
    path`/workspaces/${workspace}/pullrequests/${userId}`,
    input,
    sources.length > 0 ? anyOf(sources) : undefined,
  )
}
