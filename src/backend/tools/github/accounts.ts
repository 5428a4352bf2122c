/*
 * Turns the login that an agent names into one stored connection, then checks that the connection
 * still belongs to that login. chooseAccount works on the stored rows and yields the account that
 * confirmLogin takes, so it has to run first. Failures are thrown as sentences that tell the agent
 * what to do or what to ask of the user.
 */
import type { GitHubAccount, GitHubIssueToolsPort } from '../ports/github-issues-port.ts'
import { badArgument } from '../server/refusals.ts'
import { ToolError } from '../tool-error.ts'

export const isSameLogin = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase()

const refusedSignIn = (login: string) =>
  new ToolError(
    `GitHub refuses the saved sign-in of ${login}. Ask the user to reconnect it in Settings, then call again.`,
  )

export const rateLimited = (login: string) =>
  new ToolError(`GitHub's rate limit for ${login} is used up. Try again later.`, 'rate-limit')

export const noConnection = (login: string) =>
  new ToolError(
    `Orvane has no working connection that signs in to GitHub as ${login}, so nothing was changed. Ask the user to reconnect it in Settings, then call again.`,
    'no-connection',
  )

/** The connection of the login that the agent names. Nothing is ever done as an account that the agent did not name. */
export async function chooseAccount(
  port: Pick<GitHubIssueToolsPort, 'connections'>,
  asked: string,
  host: string | undefined,
): Promise<GitHubAccount> {
  // Case and outer spaces don't matter, so ' Ada ' finds the login 'ada'.
  const account = asked.trim().toLowerCase()
  if (!account) throw badArgument('account is empty. Pass a GitHub login.')
  const label = host ?? 'GitHub'
  const connections = await port.connections(host)
  if (connections.length === 0) {
    throw new ToolError(
      `No ${label} account is connected to Orvane. Ask the user to connect one in Settings, then call again.`,
    )
  }
  if (host && new Set(connections.map(({ domain }) => domain)).size > 1) {
    throw badArgument('host matches multiple installations. Pass the full origin, including http or https.')
  }
  const own = connections.filter(({ login }) => login?.toLowerCase() === account)
  const working = own.filter(({ needsReconnect }) => !needsReconnect)
  const usable = working.filter(({ renewing }) => !renewing)
  // The order of preference is a ready primary, any ready one, one that is renewing, and last one
  // that needs a reconnect. The last is picked only if the login has nothing better, so that the
  // refusal below can say what is wrong instead of calling the account unknown.
  const chosen = usable.find(({ primary }) => primary) ?? usable[0] ?? working[0] ?? own[0]
  if (!chosen?.login) {
    // Rows without a login add nothing to the list, and a login with several connections is listed
    // once.
    const logins = [...new Set(connections.flatMap(({ login }) => login ?? []))]
    throw new ToolError(
      logins.length > 0
        ? `${account} is not a connected ${label} account. Connected: ${logins.join(', ')}. Pass one of them as account, or ask the user to connect ${account}.`
        : `${account} is not a connected ${label} account, and Orvane knows no login for the connected ones. Ask the user to reconnect GitHub in Settings.`,
    )
  }
  const { connectionId, login, domain } = chosen
  if (chosen.needsReconnect) throw refusedSignIn(login)
  if (host && !domain) throw new ToolError('Orvane could not identify the connected installation.')
  return { connectionId, login, domain }
}

/** Asks GitHub for the login of a connection, since its stored name may be out of date. */
export async function confirmLogin(
  port: Pick<GitHubIssueToolsPort, 'connectionLogin'>,
  account: GitHubAccount,
): Promise<void> {
  const { login } = account
  // A call that throws is treated like an answer with an unknown reason, so it ends in the last
  // error below and never counts as confirmed.
  const answer = await port.connectionLogin(account).catch(() => ({ ok: false, reason: 'unknown' }) as const)
  if (answer.ok) {
    // A login that differs only in case is still the same account.
    if (isSameLogin(answer.login, login)) return
    throw new ToolError(
      `The connection Orvane holds for ${login} signs in to GitHub as ${answer.login} now. Ask the user to reconnect ${login} in Settings, then call again.`,
    )
  }
  const reason: string = answer.reason
  if (reason === 'rate-limit') throw rateLimited(login)
  if (reason === 'no-connection') throw noConnection(login)
  if (reason === 'forbidden') throw refusedSignIn(login)
  throw new ToolError(
    `Orvane could not confirm which GitHub account ${login} signs in as. Nothing was changed; try again.`,
    'unknown',
  )
}
