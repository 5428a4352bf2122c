/*
 * Reads repositories and what belongs to them: projects, milestones and labels through GraphQL,
 * and refs, blame, trees and merge bases through REST. Paging takes three forms: GraphQL lists
 * pass GitLab's cursor on, refs take a page number, and a tree uses the address of its next page
 * as the cursor. Missing projects are handled differently too: the single read throws, the batch
 * read reports them beside the data, and milestones and labels hand `toPage` no connection.
 */
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import {
  ProjectNotFoundError,
  ProviderArgumentError,
  ProviderGraphQLError,
} from '#backend/providers/clients/core/errors.ts'
import { lacksField } from '../known-fields.ts'
import { toDateOrNull, toLabelRecord, toMilestoneRecord, toRepositoryRecord } from '../model/records.ts'
import { pageInfoOfHeaders } from '../model/rest-records.ts'
import {
  forkFields,
  labelFields,
  milestoneFields,
  pageInfoFields,
  repositoryFields,
  type Connection,
  type LabelNode,
  type MilestoneNode,
  type RepositoryNode,
} from '../model/selections.ts'
import { dataOf, pathOf, projectAddress, restPageSize, toPage, type GitLabConnection } from './connection.ts'

type ListInput = { repo: RepositoryInput; cursor?: string }

/**
 * Refs and blame share this shape but use different parts of it. Dates arrive as text and go
 * through `toDateOrNull`.
 */
interface RestCommit {
  id: string
  parent_ids: string[]
  message: string
  authored_date: string
  author_name: string
  author_email: string
  committed_date: string
  committer_name: string
  committer_email: string
}

/**
 * Checks the cursor of a tree, which is an address and gets the token. So it must belong to this installation's REST
 * API.
 */
function treeAddressOf({ restRoot }: GitLabConnection, cursor: string): string {
  // `URL.parse` gives null for unreadable text instead of throwing, so a malformed cursor ends in
  // the same provider error as one from elsewhere.
  const url = URL.parse(cursor)
  // Both sides are normalised, which also resolves `..` segments before the comparison. The
  // trailing slash matters: without it, a root ending in `/v4` would also accept an address that
  // goes on with `/v4x`.
  if (!url?.href.startsWith(`${new URL(restRoot).href}/`)) {
    throw new ProviderArgumentError('gitlab', 'GitLab named a next page outside of its REST API')
  }
  // `getTreeForRepo` passes these four itself with each request. Other parameters, such as the
  // position of the next page, must stay.
  for (const name of ['per_page', 'recursive', 'pagination', 'ref']) url.searchParams.delete(name)
  // Cuts off the root but keeps the slash after it, which leaves an address relative to the REST
  // root.
  return url.href.slice(new URL(restRoot).href.length)
}

export const repositoryReads = {
  async getRepo(gitlab: GitLabConnection, repo: RepositoryInput) {
    // Builds the same query with or without additional fields, so that it can be repeated in a
    // smaller form.
    const read = (fields: string) =>
      gitlab.graphql<{ project: RepositoryNode | null }>(
        `query getRepo($fullPath: ID!) { project(fullPath: $fullPath) { ${repositoryFields} ${fields} } }`,
        { fullPath: pathOf(repo) },
      )
    const first = await read(forkFields)
    // GraphQL refuses a whole query for one unknown field. When the first answer shows that the
    // fork fields are unknown, the project is read again without them, so this can take two
    // requests.
    const { project } = dataOf(lacksField(first, 'isForked', 'forkedFrom') ? await read('') : first)
    if (!project) throw new ProviderGraphQLError(`Repository ${pathOf(repo)} not found`)
    return { data: toRepositoryRecord(project) }
  },

  // Reads all repositories in one request. Those not found don't fail the others but come back in
  // `errors` with their input.
  async getReposBase(gitlab: GitLabConnection, repos: readonly RepositoryInput[]) {
    // A GraphQL query must select at least one field, so an empty list can't be sent.
    if (repos.length === 0) return { data: [], errors: [] }
    // Each repository gets an alias with its index, as the same field can't otherwise be selected
    // with different arguments. The index leads back to the input, and a repository listed twice
    // gets two aliases.
    const fields = repos.map(
      (repo, i) => `getRepo_${i}: project(fullPath: ${JSON.stringify(pathOf(repo))}) { ${repositoryFields} }`,
    )
    const found = dataOf(
      await gitlab.graphql<Record<string, RepositoryNode | null>>(`query batchGetRepos { ${fields.join('\n')} }`),
    )
    const nodes = repos.map((_, i) => found[`getRepo_${i}`])
    // For two repositories of which the second is missing, `data` holds one record and `errors`
    // one input. Positions in `data` therefore needn't match those in `repos`.
    return {
      data: nodes.flatMap((node) => (node ? toRepositoryRecord(node) : [])),
      errors: repos.flatMap((input, i) => (nodes[i] ? [] : { input })),
    }
  },

  // `membership: true` limits the list to projects that the token's owner is a member of.
  async getReposForCurrentUser(gitlab: GitLabConnection, { cursor }: { cursor?: string }) {
    const answer = await gitlab.graphql<{ projects: Connection<RepositoryNode> | null }>(
      `query getReposForCurrentUser($after: String) {
        projects(membership: true, first: 100, after: $after) { ${pageInfoFields} nodes { ${repositoryFields} } }
      }`,
      { after: cursor },
    )
    return toPage(dataOf(answer).projects, toRepositoryRecord)
  },

  /** Lists the repositories of a group with its subgroups, or of a person. */
  async getReposForOrg(gitlab: GitLabConnection, { org, cursor }: { org: string; cursor?: string }) {
    const answer = await gitlab.graphql<{ namespace: { projects: Connection<RepositoryNode> } | null }>(
      `query getReposForOrg($fullPath: ID!, $after: String) {
        namespace(fullPath: $fullPath) {
          projects(includeSubgroups: true, first: 100, after: $after) { ${pageInfoFields} nodes { ${repositoryFields} } }
        }
      }`,
      { fullPath: org, after: cursor },
    )
    const { namespace } = dataOf(answer)
    if (!namespace) throw new ProjectNotFoundError(`Group ${org} not found`)
    return toPage(namespace.projects, toRepositoryRecord)
  },

  // Takes a page number, not a cursor, and returns the page info from the headers. `kind` is
  // itself a segment of the address.
  async getRefs(
    gitlab: GitLabConnection,
    { kind, repo, page = 1 }: { kind: 'branches' | 'tags'; repo: RepositoryInput; page?: number },
  ) {
    const address = projectAddress(repo) + path`/repository/${kind}`
    const { body, headers } = await gitlab.rest<{ name: string; commit: RestCommit }[]>(address, {
      query: { page, per_page: restPageSize },
    })
    return {
      data: body.map(({ name, commit }) => ({
        name,
        commit: {
          oid: commit.id,
          authoredDate: toDateOrNull(commit.authored_date),
          committedDate: toDateOrNull(commit.committed_date),
        },
      })),
      pageInfo: pageInfoOfHeaders(headers),
    }
  },

  // `path` is renamed to `file` so that it doesn't hide the imported `path` tag used for the
  // address.
  async getBlame(
    gitlab: GitLabConnection,
    { repo, path: file, ref }: { repo: RepositoryInput; path: string; ref: string },
  ) {
    const address = projectAddress(repo) + path`/repository/files/${file}/blame`
    const { body } = await gitlab.rest<{ commit: RestCommit; lines: string[] }[]>(address, { query: { ref } })
    // GitLab answers blocks of lines without line numbers, so this running total supplies them.
    let line = 0
    // Blocks of 3 and 2 lines become the ranges 1–3 and 4–5. `startingLine` must stay before
    // `endingLine`, since the latter advances the total as it is evaluated. The blocks must also
    // be taken in the order of the answer.
    const ranges = body.map(({ commit, lines }) => ({
      startingLine: line + 1,
      endingLine: (line += lines.length),
      commit: {
        oid: commit.id,
        parentOids: commit.parent_ids,
        authoredDate: toDateOrNull(commit.authored_date),
        author: { name: commit.author_name, email: commit.author_email, avatarUrl: null },
        committedDate: toDateOrNull(commit.committed_date),
        committer: { name: commit.committer_name, email: commit.committer_email, avatarUrl: null },
        message: commit.message,
        fileCount: null,
        additions: null,
        deletions: null,
      },
    }))
    return { data: { ranges } }
  },

  // With a cursor, `repo` is no longer used for the address. `branch` still counts, because `ref`
  // is removed from the cursor and sent anew, so callers must pass the same branch for each page.
  async getTreeForRepo(gitlab: GitLabConnection, { repo, branch, cursor }: ListInput & { branch: string }) {
    const address = cursor ? treeAddressOf(gitlab, cursor) : `${projectAddress(repo)}/repository/tree`
    const query = { per_page: 10000, recursive: true, pagination: 'keyset', ref: branch }
    const { body, headers } = await gitlab.rest<Record<'id' | 'name' | 'path' | 'type' | 'mode', string>[]>(address, {
      query,
    })
    // Takes the address between the angle brackets that stand directly before `rel="next"`. For
    // `<a>; rel="prev", <b>; rel="next"` that is `b`. Without such a link or without the header
    // the result is null, which marks the last page.
    const endCursor = /<([^>]*)>\s*;\s*rel="next"/.exec(headers.link ?? '')?.[1] ?? null
    return {
      data: body.map(({ id, name, path: entryPath, type, mode }) => ({ oid: id, name, path: entryPath, type, mode })),
      pageInfo: { hasNextPage: endCursor !== null, endCursor },
    }
  },

  async getMergeBase(
    gitlab: GitLabConnection,
    { repo, base, head }: { repo: RepositoryInput; base: string; head: string },
  ) {
    const address = `${projectAddress(repo)}/repository/merge_base`
    const { body } = await gitlab.rest<{ id?: string } | null>(address, { query: { 'refs[]': [base, head] } })
    // Commits without a common ancestor are an error to the caller, not null data.
    if (!body?.id) throw new Error('No merge base found between the specified commits.')
    return { data: body.id }
  },

  // Reads the project's `webUrl` along with the milestones, because `toMilestoneRecord` takes it
  // as an argument.
  async getMilestonesForRepo(gitlab: GitLabConnection, { repo, cursor }: ListInput) {
    const answer = await gitlab.graphql<{
      project: { webUrl: string; milestones: Connection<MilestoneNode> | null } | null
    }>(
      `query getMilestonesForRepo($fullPath: ID!, $after: String) {
        project(fullPath: $fullPath) { webUrl milestones(after: $after) { ${pageInfoFields} nodes { ${milestoneFields} } } }
      }`,
      { fullPath: pathOf(repo), after: cursor },
    )
    const { project } = dataOf(answer)
    return toPage(project?.milestones, (node) => toMilestoneRecord(node, project?.webUrl ?? gitlab.baseUrl))
  },

  async getLabelsForRepo(gitlab: GitLabConnection, { repo, cursor }: ListInput) {
    const answer = await gitlab.graphql<{ project: { labels: Connection<LabelNode> | null } | null }>(
      `query getLabelsForRepo($fullPath: ID!, $after: String) {
        project(fullPath: $fullPath) { labels(after: $after) { ${pageInfoFields} nodes { ${labelFields} } } }
      }`,
      { fullPath: pathOf(repo), after: cursor },
    )
    return toPage(dataOf(answer).project?.labels, toLabelRecord)
  },
}
