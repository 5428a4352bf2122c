import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { emailQuery } from '../app/accounts.ts'
import { nodesOf, type ActorNode, type Connection, type PagedConnection } from '../model/nodes.ts'
import { pageInfoFields } from '../model/selections.ts'
import { graphQLPageSize, required, toPage, type GitHubConnection } from './connection.ts'
import { toAccountRecord } from './records.ts'

const accountFieldNames = ['name', 'email', 'avatarUrl', 'url'] as const

function userFields(github: GitHubConnection, fields: readonly string[] = accountFieldNames, avatar = 'avatarUrl') {
  const selections = { name: 'name', email: github.emailField, avatarUrl: avatar, url: 'url' }
  return `id databaseId login ${accountFieldNames.flatMap((name) => (fields.includes(name) ? selections[name] : [])).join(' ')}`
}

const sizedUserFields = (github: GitHubConnection) => userFields(github, undefined, 'avatarUrl(size: $avatarSize)')

const pageOf = (fields: string) =>
  `(first: ${graphQLPageSize}, after: $cursor) { ${pageInfoFields} nodes { ${fields} } }`

export const accountReads = {
  async getCurrentUser(github: GitHubConnection, { fields }: { fields?: (typeof accountFieldNames)[number][] }) {
    if (fields?.length === 0) throw new Error('"fields" must contain at least one field or be omitted')
    const answer = await github.graphql<{ viewer: ActorNode }>(
      `query getCurrentUser { viewer { ${userFields(github, fields)} } }`,
    )
    return { data: toAccountRecord(required(answer.data?.viewer, answer, 'Current user not found.')) }
  },

  async getAccountsForRepo(github: GitHubConnection, { repo, cursor }: { repo: RepositoryInput; cursor?: string }) {
    const answer = await github.graphql<{ repository: { assignableUsers: PagedConnection<ActorNode> } | null }>(
      `query getAccountsForRepo($owner: String!, $name: String!, $cursor: String) {
        repository(owner: $owner, name: $name) { assignableUsers${pageOf(userFields(github))} }
      }`,
      { owner: repo.namespace, name: repo.name, cursor },
    )
    const users = required(answer.data?.repository?.assignableUsers, answer, 'Could not fetch accounts for repo')
    return toPage(users, toAccountRecord)
  },

  async getUserForCommit(
    github: GitHubConnection,
    { repo, oid, avatarSize }: { repo: RepositoryInput; oid: string; avatarSize?: number },
  ) {
    type Author = Record<'name' | 'email' | 'avatarUrl', string | null>
    const answer = await github.graphql<{ repository: { object: { author?: Author | null } | null } | null }>(
      `query getUserForCommit($owner: String!, $name: String!, $oid: GitObjectID!, $avatarSize: Int) {
        repository(owner: $owner, name: $name) {
          object(oid: $oid) { ... on Commit { author { name email avatarUrl(size: $avatarSize) } } }
        }
      }`,
      { owner: repo.namespace, name: repo.name, oid, avatarSize },
    )
    const repository = required(answer.data?.repository, answer, 'Repository not found.')
    const { name, email, avatarUrl } = required(repository.object?.author, answer, 'Commit not found.')
    return { data: { name, email, avatarUrl } }
  },

  async getAccountForEmail(github: GitHubConnection, { email, avatarSize }: { email: string; avatarSize?: number }) {
    const answer = await github.graphql<{ search: Connection<ActorNode> }>(
      `query getAccountForEmail($query: String!, $avatarSize: Int) {
        search(type: USER, query: $query, first: 1) { nodes { ... on User { ${sizedUserFields(github)} } } }
      }`,
      { query: emailQuery(email), avatarSize },
    )
    const user = nodesOf(answer.data?.search).find(({ login }) => login)
    return { data: toAccountRecord(required(user, answer, 'Could not find user via email')) }
  },

  async getAccountForUsername(
    github: GitHubConnection,
    { username, avatarSize }: { username: string; avatarSize?: number },
  ) {
    const answer = await github.graphql<{ user: ActorNode | null }>(
      `query getUserForUsername($username: String!, $avatarSize: Int) { user(login: $username) { ${sizedUserFields(github)} } }`,
      { username, avatarSize },
    )
    return { data: toAccountRecord(required(answer.data?.user, answer, 'Could not find user via username')) }
  },

  async getOrgsForCurrentUser(github: GitHubConnection, { cursor }: { cursor?: string }) {
    const answer = await github.graphql<{ viewer: { organizations: PagedConnection<ActorNode> } }>(
      `query getOrgsForCurrentUser($cursor: String) {
        viewer { organizations${pageOf(`id databaseId name login ${github.emailField} avatarUrl`)} }
      }`,
      { cursor },
    )
    const organizations = answer.data?.viewer.organizations
    // A token that may not read them must not look like a person without any.
    if (answer.errors) required(organizations, answer, 'Could not fetch organizations')
    return toPage(organizations, ({ id, databaseId, login, name, email, avatarUrl }) => ({
      id: String(databaseId),
      graphQLId: id,
      username: login,
      name: name ?? null,
      email: email || null,
      avatarUrl,
    }))
  },

  async getOrgMembers(github: GitHubConnection, { org, cursor }: { org: string; cursor?: string }) {
    const answer = await github.graphql<{
      viewer: { organization: { membersWithRole: PagedConnection<ActorNode> } | null }
    }>(
      `query getOrgMember($org: String!, $cursor: String) {
        viewer { organization(login: $org) { membersWithRole${pageOf(userFields(github))} } }
      }`,
      { org, cursor },
    )
    const members = answer.data?.viewer.organization?.membersWithRole
    if (answer.errors) required(members, answer, 'Could not read the members of the organization')
    return toPage(members, toAccountRecord)
  },
}
