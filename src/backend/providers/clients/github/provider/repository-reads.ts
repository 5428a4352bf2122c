/*
 * Reads repositories, and the refs, files, milestones and labels inside them, through a GitHub
 * connection that the caller passes in, so no state is kept between calls. Lists of a user's or an
 * organisation's repositories come from REST, several pages per call, while single repositories,
 * batches and the cursor-paged lists are GraphQL lookups run by `github.ask`. Both ways end in
 * mappers that turn GitHub's shapes into the program's records. A lookup that finds nothing is
 * handed to `required` or `requiredList` with a message; `getRepos` instead reports missing
 * repositories next to the found ones.
 */
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import type { ProviderResponse } from '#backend/providers/clients/core/response.ts'
import { lookUp, lookUpAll, lookUpIn, type TypedVariables } from '../host/read.ts'
import { dateOf } from '../model/check-runs.ts'
import { nextGlobalIdHeader } from '../model/github-service.ts'
import type { LabelNode, MilestoneNode, PagedConnection } from '../model/nodes.ts'
import { labelFields, milestoneFields, pageInfoFields } from '../model/selections.ts'
import { nameQualifier } from '../search/qualifiers.ts'
import {
  fetchMultipleRESTPages,
  graphQLPageSize,
  nameOf,
  required,
  requiredList,
  toPage,
  type GitHubConnection,
} from './connection.ts'
import {
  fromRestRepository,
  repositoryRecordFields,
  toLabelRecord,
  toMilestoneRecord,
  toRepositoryRecord,
  type RepositoryRecordNode,
  type RestRepository,
} from './records.ts'

export const mostSimultaneousPages = 40
/**
 * Serves twice: as the type asked for, and in `getFileContents` as the mark by which a file's
 * answer is recognised.
 */
const rawType = 'application/vnd.github.raw+json'
const listHeaders = { headers: { Accept: rawType, ...nextGlobalIdHeader } }

interface RestPaging {
  page?: number
  simultaneousPagesToFetch?: number
}

type ListInput = { repo: RepositoryInput; cursor?: string }

async function listRepositories(
  method: string,
  { page = 1, simultaneousPagesToFetch = 4 }: RestPaging,
  read: (paging: { per_page: number; page: number }) => Promise<ProviderResponse<RestRepository[] | null>>,
) {
  // Throws before any request is sent, and does not clamp: 40 passes, 41 fails.
  if (simultaneousPagesToFetch > mostSimultaneousPages) {
    throw new Error(`The argument 'simultaneousPagesToFetch' cannot exceed ${mostSimultaneousPages} for '${method}'`)
  }
  // The page size is fixed at 100, so `page` counts in hundreds: page 3 starts at the 201st
  // repository.
  const readPage = (number: number) => read({ per_page: 100, page: number })
  return fetchMultipleRESTPages(page, simultaneousPagesToFetch, readPage, fromRestRepository)
}

/** Reads one page of a list that belongs to a repository. */
function readList<Node>(
  github: GitHubConnection,
  { repo, cursor }: ListInput,
  { operation, list, filter = '', fields }: { operation: string; list: string; filter?: string; fields: string },
) {
  // A filter brings its own trailing comma, as the one from `getRefs` does, so the empty default
  // leaves none behind.
  const steps = [`${list}(${filter} first: ${graphQLPageSize}, after: $cursor)`]
  const selection = () => `${pageInfoFields} nodes { ${fields} }`
  // The type is the nullable `String`, because the first page is read without a cursor.
  const variables: TypedVariables = { cursor: ['String', cursor] }
  return github.ask(lookUpIn<PagedConnection<Node>>(nameOf(repo), operation, variables, steps, selection))
}

export const repositoryReads = {
  async getRepo(github: GitHubConnection, repo: RepositoryInput) {
    // The parent is asked for only here; the batch in `getRepos` does without it.
    const fields = () => `${repositoryRecordFields} parent { name owner { login } }`
    const found = await github.ask(lookUpIn<RepositoryRecordNode>(nameOf(repo), 'getRepo', {}, [], fields))
    return { data: toRepositoryRecord(required(found, `Repository ${repo.namespace}/${repo.name} not found`)) }
  },

  async getRepos(github: GitHubConnection, repos: readonly RepositoryInput[]) {
    if (repos.length === 0) return { data: [], errors: [] }
    // All repositories share one document, so the variables and the alias carry the index to stay
    // distinct: the second one uses `$owner1`, `$name1` and `getRepo_1`.
    const lookups = repos.map(({ namespace, name }, i) => ({
      variables: { [`owner${i}`]: ['String!', namespace], [`name${i}`]: ['String!', name] } as const,
      steps: [`getRepo_${i}: repository(owner: $owner${i}, name: $name${i})`],
      fields: () => repositoryRecordFields,
    }))
    const read = lookUpAll<RepositoryRecordNode[]>('batchGetRepos', lookups)
    const found = await github.ask(read)
    // An unread entry whose failure brought no data at all goes to `required` and fails the whole
    // batch. Other entries that were not found only end up in `errors`.
    for (const each of found) if (each.is === 'unread' && !each.because.data) required(each, 'Could not fetch repos')
    // `data` leaves gaps out, so its indexes do not match the input. `errors` relies on `found`
    // having the order of `repos`: if the second of three is missing, `data` has two records and
    // `errors` holds `repos[1]`.
    return {
      data: found.flatMap((each) => (each.is === 'found' ? toRepositoryRecord(each.value) : [])),
      errors: repos.flatMap((input, i) => (found[i]?.is === 'found' ? [] : { input })),
    }
  },

  getReposForCurrentUser: (
    github: GitHubConnection,
    { affiliations, ...paging }: RestPaging & { affiliations?: string[] },
  ) =>
    listRepositories('getReposForCurrentUser', paging, (page) =>
      github.rest('GET /user/repos', { ...page, affiliation: affiliations?.join(',') }, listHeaders),
    ),

  getReposForOrg: (github: GitHubConnection, { orgName: org, ...paging }: RestPaging & { orgName: string }) =>
    listRepositories('getReposForOrg', paging, (page) =>
      github.rest('GET /orgs/{org}/repos', { org, ...page }, listHeaders),
    ),

  async getReposForUsernames(
    github: GitHubConnection,
    { usernames, cursor }: { usernames: string[]; cursor?: string },
  ) {
    // Without names the query would be just `fork:true`, which is bound to no user, so nothing is
    // sent.
    if (usernames.length === 0) return toPage(undefined, toRepositoryRecord)
    // GitHub's repository search leaves forks out unless the query asks for them.
    const query = ['fork:true', ...usernames.map((name) => nameQualifier('user', name))].join(' ')
    const read = lookUp<PagedConnection<RepositoryRecordNode>>(
      'getReposForUsernames',
      { query: ['String!', query], cursor: ['String', cursor] },
      [`search(type: REPOSITORY, query: $query, first: ${graphQLPageSize}, after: $cursor)`],
      () => `${pageInfoFields} nodes { ... on Repository { ${repositoryRecordFields} } }`,
    )
    return toPage(required(await github.ask(read), 'Could not fetch repos for usernames'), toRepositoryRecord)
  },

  async getRefs(github: GitHubConnection, input: ListInput & { refPrefix: 'refs/heads/' | 'refs/tags/' }) {
    type Ref = { name: string; target: { oid?: string; authoredDate?: string; committedDate?: string } | null }
    const refs = await readList<Ref>(github, input, {
      operation: 'getRefs',
      list: 'refs',
      filter: `refPrefix: ${JSON.stringify(input.refPrefix)},`,
      fields: 'name target { ... on Commit { oid authoredDate committedDate } }',
    })
    // The fields sit in a fragment on `Commit`, so a ref that points to something else, such as an
    // annotated tag, has no `oid` and gets a null commit.
    return toPage(requiredList(refs, 'Ref repository not found.'), ({ name, target }) => ({
      name,
      commit: target?.oid
        ? { oid: target.oid, authoredDate: dateOf(target.authoredDate), committedDate: dateOf(target.committedDate) }
        : null,
    }))
  },

  // Refuses `..` only as a whole segment, before the request: `a/../b` throws, `a..b` passes.
  // Without a `ref`, GitHub reads the default branch.
  async getFileContents(
    github: GitHubConnection,
    { repo, path: file, ref }: { repo: RepositoryInput; path: string; ref?: string },
  ) {
    // The path is one component here, but GitHub reads its slashes all the same.
    if (file.split('/').includes('..')) throw new Error(`GitHub: '${file}' is no path in a repository`)
    const { body, headers } = await github.rest(
      'GET /repos/{owner}/{repo}/contents/{path}',
      { ...nameOf(repo), path: file, ref },
      { headers: { Accept: rawType } },
    )
    // A missing header becomes an empty text, which matches neither type below and so ends in the
    // unsupported content type error.
    const contentType = headers['content-type'] ?? ''
    // Compares only the start, since parameters such as a charset may follow the type. The cast
    // changes the type for the compiler and converts nothing.
    if (contentType.startsWith(rawType)) return { data: body as unknown as Uint8Array }
    throw new Error(
      contentType.startsWith('application/json')
        ? `GitHub: got a directory when fetching ${file}; getFileContents does not support fetching directories`
        : `GitHub: unsupported content type ${contentType} when fetching ${file}`,
    )
  },

  async getMilestonesForRepo(github: GitHubConnection, input: ListInput) {
    // The description is added to the shared milestone fields for this list.
    const list = { operation: 'getMilestonesForRepo', list: 'milestones', fields: `${milestoneFields} description` }
    const milestones = await readList<MilestoneNode>(github, input, list)
    return toPage(required(milestones, 'Could not fetch milestones'), toMilestoneRecord)
  },

  async getLabelsForRepo(github: GitHubConnection, input: ListInput) {
    const list = { operation: 'getLabelsForRepo', list: 'labels', fields: labelFields }
    return toPage(required(await readList<LabelNode>(github, input, list), 'Could not fetch labels'), toLabelRecord)
  },
}
