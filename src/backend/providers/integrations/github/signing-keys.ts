import { mapWithConcurrency, providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { parseNoReplyEmail } from '#backend/providers/clients/github/model/github-service.ts'
import type { GitHubAccess } from './access.ts'

/** The texts of public keys, by e-mail address in lower case; none for an address that belongs to nobody. */
export async function readSigningKeys(
  { client, call }: GitHubAccess,
  emails: readonly string[],
): Promise<Map<string, string[]>> {
  // The same login at another installation is another person, whose keys must not vouch for this address.
  const loginIn = (email: string) => {
    const noReply = parseNoReplyEmail(email)
    return noReply?.authority === call.integration.domain.toLowerCase() ? noReply.login : undefined
  }
  const searched = await client.getAccountsForEmails(
    call,
    emails.filter((email) => !loginIn(email)),
  )
  const loginOf = (email: string) => loginIn(email) ?? searched.get(email.toLowerCase())

  const logins = [...new Set(emails.flatMap((email) => loginOf(email) ?? []))]
  const keys = new Map(
    await mapWithConcurrency(logins, providerConcurrency, async (login) => {
      const found = await client.getUserSshSigningKeys(call, login)
      return [login, found.map(({ key }) => key)] as const
    }),
  )
  return new Map(emails.map((email) => [email.toLowerCase(), keys.get(loginOf(email) ?? '') ?? []]))
}
