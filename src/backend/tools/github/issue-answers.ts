/*
 * Turns GitHub's answers about issues into records for the agent or into errors with a reason
 * code. A failed write has to go through appliedOf first, because the texts of writeRefusal say
 * that nothing was changed or that the call can be repeated. readIssueAs borrows the same refusals
 * for failures that read alike.
 */
import type { GitHubIssueAddress } from '#common/providers/addresses/github-issue-url.ts'
import { parseWebUrl } from '#common/providers/addresses/hosts.ts'
import type { IssueWriteRecord } from '#common/providers/issue-writes.ts'
import type { IssueWriteAnswer } from '#common/providers/write-requests.ts'
import type { GitHubAccount, GitHubIssueToolsPort } from '../ports/github-issues-port.ts'
import { ToolError } from '../tool-error.ts'
import { noConnection, rateLimited } from './accounts.ts'
import { issueLabel } from './issue-reference.ts'

type Failure = Extract<IssueWriteAnswer, { ok: false }>

/**
 * Account and host come from the connection used, not from the issue, so the agent sees whom it
 * acted as.
 */
export const issueRecord = (issue: IssueWriteRecord, { login, domain }: GitHubAccount) => ({
  url: issue.url,
  nodeId: issue.nodeId,
  number: issue.number,
  repo: `${issue.owner}/${issue.repo}`,
  title: issue.title,
  state: issue.state,
  stateReason: issue.stateReason,
  account: login,
  host: domain,
})

/**
 * Whether a failed write took effect. `yes` means that it did, for an account that is no longer signed in; `maybe`
 * means that GitHub's answer was lost.
 */
export const appliedOf = ({ supersededWrite, applied }: Failure): 'yes' | 'maybe' | undefined =>
  supersededWrite ? 'yes' : applied

/**
 * The sentence names both causes, since a missing issue and a hidden one arrive as the same
 * reason.
 */
const notFound = (label: string, login: string) =>
  new ToolError(`${label} does not exist, or ${login} cannot see it. Check the url and the account.`, 'not-found')

/** The refusal for a write that certainly did not happen. `deed` reads like "delete ada/app#1". */
export function writeRefusal({ reason }: Failure, { login }: GitHubAccount, deed: string, label: string): ToolError {
  // Three reasons have fixed sentences that leave deed out. The default takes every other reason
  // and keeps it as the error's code.
  switch (reason) {
    case 'rate-limit':
      return rateLimited(login)
    case 'no-connection':
      return noConnection(login)
    case 'not-found':
      return notFound(label, login)
    case 'forbidden':
      return new ToolError(`GitHub does not let ${login} ${deed}. Nothing was changed; tell the user.`, reason)
    case 'invalid-input':
      return new ToolError(`GitHub refused to ${deed} with these values. Check them, then call again.`, reason)
    default:
      return new ToolError(`Orvane could not ${deed}. Nothing was changed; try again.`, reason)
  }
}

/**
 * Reads an issue as one of the person's accounts. With a `nodeId`, it answers only when the issue is still that node.
 */
export async function readIssueAs(
  port: Pick<GitHubIssueToolsPort, 'readIssue' | 'resolveTarget'>,
  account: GitHubAccount,
  address: GitHubIssueAddress,
  nodeId: string | undefined,
): Promise<IssueWriteRecord> {
  const { login, domain } = account
  const { owner, repo, number } = address
  const label = issueLabel(address)
  // A nodeId goes along as expectedNodeId, which ties the address to one issue. Without it,
  // whatever issue has that number is read.
  const reading = nodeId
    ? port.resolveTarget(account, { owner, repo, number, expectedNodeId: nodeId })
    : port.readIssue(account, { owner, repo, number })
  // A rejected call becomes a failure with an unknown reason, so the switch below handles it as
  // well.
  const answer = await reading.catch((): Failure => ({ ok: false, reason: 'unknown' }))
  if (answer.ok) {
    if (!domain || parseWebUrl(answer.issue.url)?.origin === domain) return answer.issue
    throw new ToolError(`GitHub returned an issue outside ${domain}.`, 'unknown')
  }
  // Forbidden has its own text here, because the one in writeRefusal speaks of changes, and this
  // was only a read.
  switch (answer.reason) {
    case 'forbidden':
      throw new ToolError(
        `GitHub refused to let ${login} read ${label}, for example because the organization requires single sign-on. Check the account with the user.`,
        'forbidden',
      )
    case 'rate-limit':
    case 'no-connection':
    case 'not-found':
      throw writeRefusal(answer, account, `read ${label}`, label)
    default:
      throw new ToolError(`Orvane could not read ${label} as ${login}. Try again, or pass nodeId.`, 'unknown')
  }
}
