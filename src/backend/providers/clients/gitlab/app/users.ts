/*
 * Finds people on GitLab, matches them to commit authors and reads their signing keys.
 * `findCommitAuthor` reads the commit, searches by the author's name with `findUser` and lets
 * `matchGitLabUser` choose; a name that several people share leads to a second search by address.
 * To these callers a failed search looks like one that found nobody, unless it was cancelled.
 */
import { getLogScope } from '#backend/foundation/logging/log-scope.ts'
import { isCancellation } from '#common/async/cancellation.ts'
import type { ProviderAccountRecord } from '#common/providers/provider-records.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { namesEqual } from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import { toAccountRecord } from '../model/records.ts'
import { accountFields, nodesOf, type Connection, type UserNode } from '../model/selections.ts'
import type { GitLabRequests } from './requests.ts'

/** A person whom a search has found. `email` is the public address. */
export type FoundUser = ProviderAccountRecord & { state: string }

/** Searches for people. When that fails, nobody is found. */
export async function findUser(gitlab: GitLabRequests, search: string): Promise<FoundUser[]> {
  try {
    const data = await gitlab.graphql<{ users: Connection<UserNode & { state: string }> | null }>(
      `query findUser($search: String!) { users(search: $search) { nodes { ${accountFields} state } } }`,
      { search },
    )
    return nodesOf(data?.users)
      .filter(({ id }) => /gid:\/\/gitlab\/User\/\d+/.test(id))
      .map((node) => ({ ...toAccountRecord(node), state: node.state }))
  } catch (error) {
    // A cancelled search says nothing about who exists, so it must not end as an empty result.
    if (isCancellation(error)) throw error
    getLogScope()?.error(error)
    return []
  }
}

/** Finds a person by the address, or else by the name when only one active user has it. */
export function matchGitLabUser(
  users: readonly FoundUser[],
  name: string,
  email: string | undefined,
): FoundUser | undefined {
  // Two active users with the same name give no match, since either could be the wrong person. The
  // address is tried first and regardless of state, so a user who isn't active can still be found
  // by it.
  const named = users.filter((user) => namesEqual(user.name, name) && user.state === 'active')
  return users.find((user) => namesEqual(user.email, email)) ?? (named.length === 1 ? named[0] : undefined)
}

/** The account of a commit's author, with the commit's e-mail address. */
export async function findCommitAuthor(gitlab: GitLabRequests, projectId: string, sha: string) {
  type Commit = { author_name: string; author_email?: string }
  const read = gitlab.request<Commit>(path`v4/projects/${projectId}/repository/commits/${sha}`, { stats: false })
  const commit = (await orWhenNotFound(read, undefined))?.body
  if (!commit) return undefined
  const { author_name: name, author_email: email } = commit
  const users = await findUser(gitlab, name)
  let user = matchGitLabUser(users, name, email)
  // Searches again only if the name was ambiguous and an address is known. Inactive users count
  // here too, unlike in the match by name.
  if (!user && email && users.filter((found) => namesEqual(found.name, name)).length > 1) {
    user = matchGitLabUser(await findUser(gitlab, email), name, email)
  }
  // The commit's address replaces the public one of the account; a missing or empty address
  // becomes null.
  return user && { ...user, email: email || null }
}

export async function getUserSigningKeys(gitlab: GitLabRequests, userId: string): Promise<{ key: string }[]> {
  const read = gitlab.request<{ key: string; usage_type?: string }[]>(path`v4/users/${userId}/keys`, { per_page: 100 })
  // Drops the keys meant for authentication only. A key without a usage type stays, and an unknown
  // user has no keys. One page is read, so at most 100 keys are considered.
  return ((await orWhenNotFound(read, undefined))?.body ?? []).filter(({ usage_type }) => usage_type !== 'auth')
}
