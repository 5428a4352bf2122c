import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { declareVariables, type TypedVariables } from '../app/aliases.ts'
import { dateOf } from '../model/check-runs.ts'
import { nextGlobalIdHeader } from '../model/github-service.ts'
import type { LabelNode, MilestoneNode, PagedConnection } from '../model/nodes.ts'
import { labelFields, milestoneFields, pageInfoFields } from '../model/selections.ts'
import { nameQualifier } from '../search/qualifiers.ts'
import { fetchMultipleRESTPages, graphQLPageSize, required, toPage, type GitHubConnection } from './connection.ts'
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
const rawType = 'application/vnd.github.raw+json'

interface RestPaging {
  page?: number
  simultaneousPagesToFetch?: number
}

type ListInput = { repo: RepositoryInput; cursor?: string }

async function listRepositories(
  github: GitHubConnection,
  method: string,
  address: string,
  { page = 1, simultaneousPagesToFetch = 4, affiliation }: RestPaging & { affiliation?: string },
) {
  if (simultaneousPagesToFetch > mostSimultaneousPages) {
    throw new Error(`The argument 'simultaneousPagesToFetch' cannot exceed ${mostSimultaneousPages} for '${method}'`)
  }
  const headers = { Accept: rawType, ...nextGlobalIdHeader }
  const read = (number: number) =>
    github.rest<RestRepository[] | null>(address, { query: { per_page: 100, affiliation, page: number }, headers })
  return fetchMultipleRESTPages(page, simultaneousPagesToFetch, read, fromRestRepository)
}

/** One page of a list that a repository holds. */
async function readList<Node>(
  github: GitHubConnection,
  { repo, cursor }: ListInput,
  { operation, list, filter = '', fields }: { operation: string; list: string; filter?: string; fields: string },
) {
  const answer = await github.graphql<{ repository: { list: PagedConnection<Node> | null } | null }>(
    `query ${operation}($owner: String!, $name: String!, $cursor: String) {
      repository(owner: $owner, name: $name) {
        list: ${list}(${filter} first: ${graphQLPageSize}, after: $cursor) { ${pageInfoFields} nodes { ${fields} } }
      }
    }`,
    { owner: repo.namespace, name: repo.name, cursor },
  )
  return { answer, repository: answer.data?.repository }
}

export const repositoryReads = {
  async getRepo(github: GitHubConnection, { namespace, name }: RepositoryInput) {
    const answer = await github.graphql<{ repository: RepositoryRecordNode | null }>(
      `query getRepo($owner: String!, $name: String!) {
        repository(owner: $owner, name: $name) { ${repositoryRecordFields} parent { name owner { login } } }
      }`,
      { owner: namespace, name },
    )
    return {
      data: toRepositoryRecord(required(answer.data?.repository, answer, `Repository ${namespace}/${name} not found`)),
    }
  },

  async getRepos(github: GitHubConnection, repos: readonly RepositoryInput[]) {
    if (repos.length === 0) return { data: [], errors: [] }
    const { declarations, variables } = declareVariables(
      repos.map(({ namespace, name }, i): TypedVariables => ({
        [`owner${i}`]: ['String!', namespace],
        [`name${i}`]: ['String!', name],
      })),
    )
    const answer = await github.graphql<Record<string, RepositoryRecordNode | null>>(
      `query batchGetRepos(${declarations}) {
        ${repos.map((_, i) => `getRepo_${i}: repository(owner: $owner${i}, name: $name${i}) { ${repositoryRecordFields} }`).join('\n')}
      }`,
      variables,
    )
    const found = required(answer.data, answer, 'Could not fetch repos')
    const nodes = repos.map((_, i) => found[`getRepo_${i}`])
    return {
      data: nodes.flatMap((node) => (node ? toRepositoryRecord(node) : [])),
      errors: repos.flatMap((input, i) => (nodes[i] ? [] : { input })),
    }
  },

  getReposForCurrentUser: (
    github: GitHubConnection,
    { affiliations, ...paging }: RestPaging & { affiliations?: string[] },
  ) =>
    listRepositories(github, 'getReposForCurrentUser', '/user/repos', {
      ...paging,
      affiliation: affiliations?.join(','),
    }),

  getReposForOrg: (github: GitHubConnection, { orgName, ...paging }: RestPaging & { orgName: string }) =>
    listRepositories(github, 'getReposForOrg', path`/orgs/${orgName}/repos`, paging),

  async getReposForUsernames(
    github: GitHubConnection,
    { usernames, cursor }: { usernames: string[]; cursor?: string },
  ) {
    if (usernames.length === 0) return toPage(undefined, toRepositoryRecord)
    const answer = await github.graphql<{ search: PagedConnection<RepositoryRecordNode> }>(
      `query getReposForUsernames($query: String!, $cursor: String) {
        search(type: REPOSITORY, query: $query, first: ${graphQLPageSize}, after: $cursor) {
          ${pageInfoFields} nodes { ... on Repository { ${repositoryRecordFields} } }
        }
      }`,
      { query: ['fork:true', ...usernames.map((name) => nameQualifier('user', name))].join(' '), cursor },
    )
    return toPage(required(answer.data?.search, answer, 'Could not fetch repos for usernames'), toRepositoryRecord)
  },

  async getRefs(github: GitHubConnection, input: ListInput & { refPrefix: 'refs/heads/' | 'refs/tags/' }) {
    type Ref = { name: string; target: { oid?: string; authoredDate?: string; committedDate?: string } | null }
    const { answer, repository } = await readList<Ref>(github, input, {
      operation: 'getRefs',
      list: 'refs',
      filter: `refPrefix: ${JSON.stringify(input.refPrefix)},`,
      fields: 'name target { ... on Commit { oid authoredDate committedDate } }',
    })
    return toPage(required(repository, answer, 'Ref repository not found.').list, ({ name, target }) => ({
      name,
      commit: target?.oid
        ? { oid: target.oid, authoredDate: dateOf(target.authoredDate), committedDate: dateOf(target.committedDate) }
        : null,
    }))
  },

  async getFileContents(
    github: GitHubConnection,
    { repo, path: file, ref }: { repo: RepositoryInput; path: string; ref?: string },
  ) {
    // The path is one component here, but GitHub reads its slashes all the same.
    if (file.split('/').includes('..')) throw new Error(`GitHub: '${file}' is no path in a repository`)
    const address = path`/repos/${repo.namespace}/${repo.name}/contents/${file}`
    const { body, headers } = await github.rest<Uint8Array>(address, { query: { ref }, headers: { Accept: rawType } })
    const contentType = headers['content-type'] ?? ''
    if (contentType.startsWith(rawType)) return { data: body }
    throw new Error(
      contentType.startsWith('application/json')
        ? `GitHub: got a directory when fetching ${file}; getFileContents does not support fetching directories`
        : `GitHub: unsupported content type ${contentType} when fetching ${file}`,
    )
  },

  async getMilestonesForRepo(github: GitHubConnection, input: ListInput) {
    const list = { operation: 'getMilestonesForRepo', list: 'milestones', fields: `${milestoneFields} description` }
    const { answer, repository } = await readList<MilestoneNode>(github, input, list)
    return toPage(required(repository?.list, answer, 'Could not fetch milestones'), toMilestoneRecord)
  },

  async getLabelsForRepo(github: GitHubConnection, input: ListInput) {
    const list = { operation: 'getLabelsForRepo', list: 'labels', fields: labelFields }
    const { answer, repository } = await readList<LabelNode>(github, input, list)
    return toPage(required(repository?.list, answer, 'Could not fetch labels'), toLabelRecord)
  },
}
