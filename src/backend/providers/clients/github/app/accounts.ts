import { getLogScope } from '#backend/foundation/logging/log-scope.ts'
import { isCancellation } from '#common/async/cancellation.ts'
import { ChunkIterator } from '#common/collections/iterators.ts'
import { toProviderReference, type Account } from '#common/providers/models/item-parts.ts'
import { compareVersions } from '#common/text/version-order.ts'
import { sessionAuthorization } from '#backend/providers/clients/core/authorization.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import { readCommitAuthor, readLoginsOfEmails, readUserOfEmail, readViewer } from '../host/accounts.ts'
import { warn } from '../host/transport.ts'
import { isCommitId, parseNoReplyEmail } from '../model/github-service.ts'
import type { GitHubRequests } from './requesters.ts'

const emailsPerRequest = 25
const cloudAvatarHost = 'https://avatars.githubusercontent.com'

type PersonNode = Partial<Record<'name' | 'email' | 'avatarUrl', string | null>>

/** Makes an account. Without a login there is no id, as for the author of a commit who is no user. */
async function toAccount(github: GitHubRequests, person: PersonNode, username: string | undefined, size?: number) {
  const email = person.email || undefined
  let avatarUrl = person.avatarUrl ?? undefined
  if (avatarUrl && !github.isCloud) avatarUrl = email && (await createEnterpriseAvatarUrl(github, email, size))
  const name = person.name ?? undefined
  return { provider: toProviderReference(github.provider), id: username, name, email, avatarUrl, username }
}

/**
 * Reads a picture as data. An Enterprise Server shows pictures only to requests with a token, which a page doesn't
 * have.
 */
async function readEnterpriseAvatar(github: GitHubRequests, email: string, size: number): Promise<string | undefined> {
  const { baseUrl = '', session } = github.call
  const version = await github.getEnterpriseVersion()
  if (!version || compareVersions(version, '3.0.0') < 0) return undefined
  const noReply = parseNoReplyEmail(email)
  const own = noReply?.authority === new URL(baseUrl).host ? noReply : undefined
  const picture = own
    ? `${own.userId ? `u/${encodeURIComponent(own.userId)}` : encodeURIComponent(own.login)}?s=${size}`
    : `u/e?email=${encodeURIComponent(email)}&s=${size}`
  const response = await github.fetch(`${baseUrl}/enterprise/avatars/${picture}`, {
    Authorization: sessionAuthorization(session),
  })
  const bytes = Buffer.from(await response.arrayBuffer())
  return response.ok ? `data:${response.headers.get('content-type')};base64,${bytes.toString('base64')}` : undefined
}

/**
 * The picture of a person as an address with data. Undefined when it can't be read, because the person's name matters
 * more.
 */
async function createEnterpriseAvatarUrl(github: GitHubRequests, email: string, size = 16): Promise<string> {
  const picture = await readEnterpriseAvatar(github, email, size).catch((error: unknown) => {
    if (isCancellation(error)) throw error
    warn(`The picture of an account can't be read: ${String(error)}`)
    return undefined
  })
  return picture ?? `${cloudAvatarHost}/u/e?email=${encodeURIComponent(email)}&s=${size}`
}

export const accountOperations = {
  async getCurrentAccount(github: GitHubRequests, avatarSize?: number): Promise<Account | undefined> {
    const viewer = await github.find(readViewer('getCurrentAccount', { avatarSize }))
    if (!viewer?.login) return undefined
    return {
      ...(await toAccount(github, viewer, viewer.login, avatarSize)),
      id: String(viewer.databaseId ?? viewer.login),
    }
  },

  /** The owner of the token and its scopes. The scopes are absent for a kind of token that has none. */
  async getTokenOwner(github: GitHubRequests): Promise<{ login?: string; scopes?: string[] }> {
    const { body, headers } = await github.rest('GET /user', {})
    return { login: body?.login, scopes: headers['x-oauth-scopes']?.match(/[^\s,]+/g) ?? undefined }
  },

  async getAccountForCommit(github: GitHubRequests, owner: string, repo: string, rev: string, avatarSize?: number) {
    if (!isCommitId(rev)) return undefined
    const author = await github.find(readCommitAuthor('getAccountForCommit', { owner, repo }, rev, avatarSize))
    return author ? toAccount(github, author, author.user?.login, avatarSize) : undefined
  },

  async getAccountForEmail(github: GitHubRequests, email: string, avatarSize?: number): Promise<Account | undefined> {
    const user = (await github.find(readUserOfEmail(email, avatarSize)))?.[0]
    if (!user?.login) return undefined
    return { ...(await toAccount(github, user, user.login, avatarSize)), id: user.login }
  },

  /**
   * The logins that belong to e-mail addresses, by the address in lower case. When a request fails, its addresses are
   * left out.
   */
  async getAccountsForEmails(github: GitHubRequests, emails: readonly string[]): Promise<Map<string, string>> {
    const logins = new Map<string, string>()
    for (const batch of new ChunkIterator(emails, emailsPerRequest)) {
      try {
        const found = await github.findEach(readLoginsOfEmails(batch))
        for (const [i, email] of batch.entries()) {
          const login = found[i]?.status === 'fulfilled' && found[i].value?.[0]?.login
          if (login) logins.set(email.toLowerCase(), login)
        }
      } catch (error) {
        if (isCancellation(error)) throw error
        getLogScope()?.error(error)
      }
    }
    return logins
  },

  async getUserSshSigningKeys(github: GitHubRequests, username: string): Promise<{ key: string }[]> {
    const read = github.rest('GET /users/{username}/ssh_signing_keys', { username, per_page: 100 })
    return (await orWhenNotFound(read, undefined))?.body ?? []
  },
}
