/*
 * Looks up accounts, commit authors, project members and groups for one connection, which each
 * method takes as its first argument; nothing is kept between calls. Most reads send a GraphQL
 * query, and `dataOf` throws on errors before the result is looked at. Single accounts then go
 * through `toAccountPage` and members through `toPage`. Groups come from the REST API instead,
 * with page numbers from headers in place of a cursor. A single account or commit that isn't found
 * is an error, not an empty result.
 */
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { AuthenticationError, AuthenticationErrorReason } from '#backend/providers/clients/core/errors.ts'
import { absoluteAddress, toAccountRecord } from '../model/records.ts'
import { pageInfoOfHeaders } from '../model/rest-records.ts'
import { accountFields, nodesOf, pageInfoFields, type Connection, type UserNode } from '../model/selections.ts'
import { dataOf, pathOf, restPageSize, toPage, type GitLabConnection } from './connection.ts'

/**
 * Shared end of the lookups of one account. Null and undefined both throw, so callers can rely on
 * `data` being there.
 */
function toAccountPage(user: UserNode | null | undefined) {
  if (!user) throw new Error('User not found.')
  return { data: toAccountRecord(user) }
}

export const accountReads = {
  async getCurrentUser(gitlab: GitLabConnection, _input: object) {
    const query = `query getCurrentUser { currentUser { ${accountFields} } }`
    const { currentUser } = dataOf(await gitlab.graphql<{ currentUser: UserNode | null }>(query))
    // Some installations don't refuse a token that they don't know, but answer as they do to nobody.
    if (!currentUser)
      throw new AuthenticationError({ providerId: 'gitlab' }, AuthenticationErrorReason.invalidOrExpired)
    // Null has been turned into an authentication error above, so a refused token doesn't surface
    // as the plain "User not found." of `toAccountPage`.
    return toAccountPage(currentUser)
  },

  /** The author of a commit. One who is no user has no picture. */
  async getUserForCommit(gitlab: GitLabConnection, { repo, oid }: { repo: RepositoryInput; oid: string }) {
    // `author` is the GitLab user and may be null, while name and email stand in the commit
    // itself. That is why the result takes only the picture from the user.
    type Commit = { author: { avatarUrl: string | null } | null; authorName: string | null; authorEmail: string | null }
    const answer = await gitlab.graphql<{
      project: { repository: { tree: { lastCommit: Commit | null } | null } | null } | null
    }>(
      `query getUserForCommit($fullPath: ID!, $oid: String!) {
        project(fullPath: $fullPath) { repository { tree(ref: $oid) { lastCommit { author { avatarUrl } authorName authorEmail } } } }
      }`,
      { fullPath: pathOf(repo), oid },
    )
    // A null at any step, from the project down to the commit, leads to the same error below.
    const commit = dataOf(answer).project?.repository?.tree?.lastCommit
    if (!commit) throw new Error('Commit not found.')
    const avatarUrl = absoluteAddress(commit.author?.avatarUrl, gitlab.baseUrl)
    return { data: { name: commit.authorName, email: commit.authorEmail, avatarUrl } }
  },

  async getAccountForEmail(gitlab: GitLabConnection, { email }: { email: string }) {
    const query = `query getAccountForEmail($email: String!) { users(search: $email) { nodes { ${accountFields} } } }`
    // Only the first match counts. An empty list gives undefined at index 0, which `toAccountPage`
    // turns into an error.
    return toAccountPage(
      nodesOf(dataOf(await gitlab.graphql<{ users: Connection<UserNode> | null }>(query, { email })).users)[0],
    )
  },

  async getAccountForUsername(gitlab: GitLabConnection, { username }: { username: string }) {
    const query = `query getAccountForUsername($username: String!) { user(username: $username) { ${accountFields} } }`
    return toAccountPage(dataOf(await gitlab.graphql<{ user: UserNode | null }>(query, { username })).user)
  },

  async getAccountsForRepo(gitlab: GitLabConnection, { repo, cursor }: { repo: RepositoryInput; cursor?: string }) {
    const answer = await gitlab.graphql<{
      project: { projectMembers: Connection<{ user: UserNode | null }> | null } | null
    }>(
      `query getAccountsForRepo($fullPath: ID!, $after: String) {
        project(fullPath: $fullPath) { projectMembers(after: $after) { ${pageInfoFields} nodes { user { ${accountFields} } } } }
      }`,
      { fullPath: pathOf(repo), after: cursor },
    )
    // A membership without a user maps to an empty array, which `toPage` flattens away. A page can
    // therefore hold fewer accounts than GitLab sent nodes, and its length says nothing about
    // whether more follow.
    return toPage(dataOf(answer).project?.projectMembers, ({ user }) => (user ? [toAccountRecord(user)] : []))
  },

  // Reads one page per call; to go on, pass the returned `nextPage` as `page`. With 150 groups,
  // page 1 holds 100 and page 2 the other 50. Subgroups are left out unless `topLevelOnly` is
  // false.
  async getGroupsForCurrentUser(
    gitlab: GitLabConnection,
    { topLevelOnly = true, page = 1 }: { topLevelOnly?: boolean; page?: number },
  ) {
    type Group = { id: number; path: string; full_path: string; name: string; web_url: string }
    const query = { top_level_only: topLevelOnly, page, per_page: restPageSize }
    const { body, headers } = await gitlab.rest<Group[]>('/groups', { query })
    return {
      data: body.map(({ id, path, full_path, name, web_url }) => ({
        id: String(id),
        path,
        fullPath: full_path,
        name,
        webUrl: web_url,
      })),
      pageInfo: pageInfoOfHeaders(headers),
    }
  },
}
