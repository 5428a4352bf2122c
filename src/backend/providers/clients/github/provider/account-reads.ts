/*
 * Reads users, organizations and the author of a commit from GitHub. Each method builds a request
 * with a helper of `host/accounts.ts`, sends it through the connection's `ask`, and has `required`
 * or `requiredList` take the value out of the answer, with a message for when there is none. Lists
 * then go through `toPage`, and callers continue them by passing a cursor. Nothing is kept between
 * calls.
 */
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { ProviderGraphQLError } from '#backend/providers/clients/core/errors.ts'
import {
  readAssignableUsers,
  readCommitAuthor,
  readMembers,
  readOrganizations,
  readUser,
  readUserOfEmail,
  readViewer,
  type AccountFieldName,
} from '../host/accounts.ts'
import { graphQLPageSize, nameOf, required, requiredList, toPage, type GitHubConnection } from './connection.ts'
import { toAccountRecord } from './records.ts'

/**
 * Shared by the three list reads, so that their pages have one size. An undefined cursor asks for
 * the first page.
 */
const pageAfter = (cursor: string | undefined) => ({ first: graphQLPageSize, cursor })

export const accountReads = {
  async getCurrentUser(github: GitHubConnection, { fields }: { fields?: AccountFieldName[] }) {
    // An empty list is refused before any request, while leaving `fields` out is allowed and
    // passes undefined on to `readViewer`.
    if (fields?.length === 0) throw new Error('"fields" must contain at least one field or be omitted')
    const viewer = await github.ask(readViewer('getCurrentUser', { fields }))
    return { data: toAccountRecord(required(viewer, 'Current user not found.')) }
  },

  async getAccountsForRepo(github: GitHubConnection, { repo, cursor }: { repo: RepositoryInput; cursor?: string }) {
    const users = await github.ask(readAssignableUsers(nameOf(repo), pageAfter(cursor)))
    return toPage(required(users, 'Could not fetch accounts for repo'), toAccountRecord)
  },

  async getUserForCommit(
    github: GitHubConnection,
    { repo, oid, avatarSize }: { repo: RepositoryInput; oid: string; avatarSize?: number },
  ) {
    const found = await github.ask(readCommitAuthor('getUserForCommit', nameOf(repo), oid, avatarSize))
    // Both cases arrive as an absent value, and only the errors tell them apart: with errors the
    // repository is blamed, with an empty list of errors the commit.
    const isMissingRepository = found.is === 'absent' && found.because.errors.length > 0
    const author = required(found, isMissingRepository ? 'Repository not found.' : 'Commit not found.')
    return { data: { name: author.name, email: author.email, avatarUrl: author.avatarUrl } }
  },

  async getAccountForEmail(github: GitHubConnection, { email, avatarSize }: { email: string; avatarSize?: number }) {
    const message = 'Could not find user via email'
    // An empty list leaves `user` undefined, so the check below has to cover both no match and a
    // match without a login.
    const [user] = required(await github.ask(readUserOfEmail(email, avatarSize)), message)
    if (!user?.login) throw new ProviderGraphQLError(message)
    return { data: toAccountRecord(user) }
  },

  async getAccountForUsername(
    github: GitHubConnection,
    { username, avatarSize }: { username: string; avatarSize?: number },
  ) {
    const user = await github.ask(readUser(username, avatarSize))
    return { data: toAccountRecord(required(user, 'Could not find user via username')) }
  },

  async getOrgsForCurrentUser(github: GitHubConnection, { cursor }: { cursor?: string }) {
    // A token that may not read them must not look like a person without any.
    const found = await github.ask(readOrganizations(pageAfter(cursor)))
    const organizations = requiredList(found, 'Could not fetch organizations')
    // Organizations are mapped here and not by `toAccountRecord`. A `databaseId` of 42 gives the
    // id '42', and null falls back to the node's id. The e-mail uses `||` so that an empty string
    // becomes null, too.
    return toPage(organizations, ({ id, databaseId, login, name, email, avatarUrl }) => ({
      id: String(databaseId ?? id),
      graphQLId: id,
      username: login,
      name: name ?? null,
      email: email || null,
      avatarUrl,
    }))
  },

  async getOrgMembers(github: GitHubConnection, { org, cursor }: { org: string; cursor?: string }) {
    const members = await github.ask(readMembers(org, pageAfter(cursor)))
    return toPage(requiredList(members, 'Could not read the members of the organization'), toAccountRecord)
  },
}
