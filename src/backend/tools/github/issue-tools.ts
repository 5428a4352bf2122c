/*
 * Lets an agent create and update issues directly, and ask for the deletion of one. Each tool
 * first settles the account through signIn, and those for an existing issue read it through
 * findIssue before they write. Deletion is split: the tool files a request with the approval
 * queue, and the executor, joined to it by the kind 'github-issue-delete', checks the connection
 * again and deletes. Across all writes, a failure that may have taken effect is kept apart from
 * one that certainly did not.
 */
import { z } from 'zod'
import type { IssueWriteRecord } from '#common/providers/issue-writes.ts'
import { isValidWriteRepository } from '#common/providers/write-checks.ts'
import type { ApprovalQueue } from '#backend/agents/sessions/approvals/approval-queue.ts'
import type { GitHubAccount, GitHubIssueToolsPort } from '../ports/github-issues-port.ts'
import { recordAnswer, recordText } from '../server/answers.ts'
import { approvalToolResult, defineExecutor } from '../server/gated.ts'
import { badArgument } from '../server/refusals.ts'
import { defineTool, type ToolFamily } from '../server/tool.ts'
import { ToolError } from '../tool-error.ts'
import { chooseAccount, confirmLogin, isSameLogin } from './accounts.ts'
import { appliedOf, issueRecord, readIssueAs, writeRefusal } from './issue-answers.ts'
import { installationOf, issueLabel, parseIssueReference } from './issue-reference.ts'

const accountArguments = {
  account: z.string().describe("The user's GitHub login to act as. A wrong one is answered with the connected ones."),
  host: z.string().optional().describe('Only for GitHub Enterprise Server: its host.'),
}
const issueArguments = {
  issue: z.string().describe('Its URL, or owner/repo#12.'),
  ...accountArguments,
  nodeId: z.string().optional().describe('Its node id from an earlier answer; any other issue is refused.'),
}
const titleArgument = z.string().trim().min(1).describe('The title.')

/**
 * Names an issue for a write by its address and by the node id that was read, so the port is told
 * which issue is expected at that number.
 */
const identityOf = ({
  owner,
  repo,
  number,
  nodeId,
}: Pick<IssueWriteRecord, 'owner' | 'repo' | 'number' | 'nodeId'>) => ({
  owner,
  repo,
  number,
  expectedNodeId: nodeId,
})

/** The tools for issues on GitHub, which are written as one of the accounts that the person has connected. */
export function createGitHubIssueTools(
  port: GitHubIssueToolsPort,
  approvals: Pick<ApprovalQueue, 'request'>,
): ToolFamily {
  // The choice uses stored logins, so it is confirmed with GitHub before the account is used for
  // an issue.
  async function signIn(login: string, host: string | undefined): Promise<GitHubAccount> {
    const account = await chooseAccount(port, login, host)
    await confirmLogin(port, account)
    return account
  }

  // The reference is parsed first, so a malformed one is refused before the port is called. The
  // domain comes from the parsed address, which lets an Enterprise Server URL work without the
  // host argument.
  async function findIssue(args: z.output<z.ZodObject<typeof issueArguments>>) {
    const address = parseIssueReference(args.issue, args.host)
    const account = await signIn(args.account, address.domain)
    return { account, label: issueLabel(address), issue: await readIssueAs(port, account, address, args.nodeId) }
  }

  async function write(
    account: GitHubAccount,
    input: Parameters<GitHubIssueToolsPort['write']>[1],
    deed: string,
    label: string,
  ): Promise<IssueWriteRecord> {
    const answer = await port.write(account, input)
    if (answer.ok) return answer.issue
    // The order matters: writeRefusal may tell the agent to try again, and after a write that took
    // effect or may have, a second try could open a duplicate issue.
    if (!appliedOf(answer)) throw writeRefusal(answer, account, deed, label)
    throw new ToolError(
      `Orvane asked GitHub to ${deed} and holds no receipt, so it may have happened. Look it up on GitHub before calling again.`,
      'unconfirmed',
    )
  }

  const create = defineTool({
    name: 'github_issue_create',
    description: "Opens an issue on GitHub in the user's name. Do it only when they asked for one.",
    inputSchema: {
      repo: z.string().describe('The repository, as owner/repo.'),
      title: titleArgument,
      body: z.string().optional().describe('Markdown.'),
      ...accountArguments,
    },
    async handler({ repo: named, title, body, account: login, host }) {
      // Exactly two parts are wanted. 'ada/app/x' leaves one in more, and 'ada' leaves repo empty
      // for the check to judge.
      const [owner = '', repo = '', ...more] = named.trim().split('/')
      if (more.length > 0 || !isValidWriteRepository({ owner, repo })) {
        throw badArgument(`"${named}" is not a GitHub repository. Pass owner/repo.`)
      }
      const account = await signIn(login, installationOf(host))
      const input = { action: 'create', owner, repo, title, body } as const
      const issue = await write(account, input, `open an issue in ${named}`, named)
      return recordAnswer({ status: 'created', ...issueRecord(issue, account) })
    },
  })

  const update = defineTool({
    name: 'github_issue_update',
    description: "Edits, closes or reopens an issue on GitHub in the user's name. Do it only when they asked for it.",
    inputSchema: {
      ...issueArguments,
      title: titleArgument.optional(),
      body: z.string().optional().describe('Markdown that replaces the whole description.'),
      state: z.enum(['open', 'closed']).optional().describe('The state to leave it in.'),
      reason: z.enum(['completed', 'not_planned']).optional().describe('With state closed: why. Default completed.'),
    },
    async handler({ title, body, state, reason, ...args }) {
      // Only undefined counts as not passed. An empty body is a value, so it can clear the
      // description.
      if ((title ?? body ?? state) === undefined) throw badArgument('Pass title, body or state.')
      if (reason && state !== 'closed') throw badArgument('reason goes with state closed. Pass both, or drop reason.')
      const { account, label, issue: before } = await findIssue(args)
      const identity = identityOf(before)
      // As long as issue is the same object as before, nothing has been written. The error
      // handling and the answer below both rely on this.
      let issue = before
      // A field that wasn't passed falls back to its old value and so counts as equal. An edit
      // that would change nothing is not sent.
      if ((title ?? before.title) !== before.title || (body ?? before.body) !== before.body) {
        issue = await write(account, { ...identity, action: 'edit', title, body }, `edit ${label}`, label)
      }
      const errors: string[] = []
      // A closed issue is written again only for another reason: closed as completed with reason
      // not_planned is sent, while closed without a reason is not. A new closure without a reason
      // gets 'completed'.
      if (state && (state !== before.state || (reason && reason !== before.stateReason))) {
        const wanted = state === 'open' ? { state } : { state, reason: reason ?? 'completed' }
        const deed = `${state === 'open' ? 'reopen' : 'close'} ${label}`
        try {
          issue = await write(account, { ...identity, action: 'set-state', ...wanted }, deed, label)
        } catch (err) {
          // If the edit was saved before this failed, throwing would hide it from the agent. The
          // failure is then reported beside the new record. With no edit saved, or with an
          // unexpected kind of error, it is thrown as usual.
          if (issue === before || !(err instanceof ToolError)) throw err
          errors.push(`The edit was saved, but not the state: ${err.message}`)
        }
      }
      // The body isn't compared here, so an edit of the body alone is answered as updated without
      // a changed entry.
      const changed = (['title', 'state', 'stateReason'] as const)
        .filter((field) => issue[field] !== before[field])
        .map((field) => [field, { from: before[field] ?? null, to: issue[field] ?? null }])
      return recordAnswer({
        ...(issue === before ? { unchanged: true } : { status: 'updated' }),
        ...issueRecord(issue, account),
        changed: changed.length > 0 ? Object.fromEntries(changed) : undefined,
        errors: errors.length > 0 ? errors : undefined,
      })
    },
  })

  const remove = defineTool({
    name: 'github_issue_delete',
    description: 'Asks the user to delete an issue on GitHub for good. To end one, close it with github_issue_update.',
    inputSchema: issueArguments,
    async handler(args, { callerSessionId }) {
      const { account, label, issue } = await findIssue(args)
      // Asks for the target once more with 'delete', so that a refusal reaches the agent before
      // the person is bothered with a request.
      const right = await port.resolveTarget(account, identityOf(issue), 'delete')
      if (!right.ok) throw writeRefusal(right, account, `delete ${label}`, label)
      const { connectionId, login, domain } = account
      const { owner, repo, number, nodeId, title, url } = issue
      // The args are what the executor will receive, so their keys have to fit its schema below.
      // The facts are the issue's label, title, URL and login. The connectionId ties the approval
      // to one sign-in and the nodeId to one issue.
      return approvalToolResult(
        approvals.request({
          requesterSessionId: callerSessionId,
          kind: 'github-issue-delete',
          args: { connectionId, account: login, ...(domain && { domain }), owner, repo, number, nodeId },
          preconditions: { githubIssue: { nodeId, title, url } },
          facts: { kind: 'github-issue-delete', name: `${label} "${title}"`, text: `${url} as ${login}` },
        }),
      )
    },
  })

  const executor = defineExecutor({
    kind: 'github-issue-delete',
    args: z.object({
      connectionId: z.string(),
      account: z.string(),
      domain: z.string().optional(),
      owner: z.string(),
      repo: z.string(),
      number: z.int(),
      nodeId: z.string(),
    }),
    preconditions: z.object({ githubIssue: z.object({ nodeId: z.string() }) }),
    // Looks for the very connection that was approved, since another one with the same login is
    // not a replacement. A string stops the deletion with that explanation, and null lets it run.
    async recheck({ connectionId, account, domain }) {
      const connection = (await port.connections(domain)).find((each) => each.connectionId === connectionId)
      // A connection whose login isn't known at the moment passes, because the approved name
      // stands in for it.
      if (!connection || !isSameLogin(connection.login ?? account, account)) {
        return `${account} is no longer connected under the sign-in the user approved, so nothing was deleted. Ask again if it should still go.`
      }
      return connection.needsReconnect
        ? `GitHub refuses the saved sign-in of ${account}, so nothing was deleted. The user can reconnect it in Settings.`
        : null
    },
    // After the account fields are taken out, issue holds owner, repo, number and nodeId, which is
    // what identityOf needs to name the approved issue.
    async execute({ connectionId, account: login, domain, ...issue }) {
      const account = { connectionId, login, domain }
      const answer = await port.delete(account, { ...identityOf(issue), confirmed: true })
      if (answer.ok) {
        // State and reason are dropped from the record, as they mean nothing for a deleted issue.
        const { state: _state, stateReason: _reason, ...record } = issueRecord(answer.issue, account)
        const { deletedFromDifferentRepository } = answer
        return recordText({ status: 'deleted', ...record, deletedFromDifferentRepository })
      }
      // Only a deletion that certainly didn't happen is thrown as an error. The other two cases
      // are answered with a status, so that the agent doesn't simply repeat it.
      const applied = appliedOf(answer)
      if (!applied) throw writeRefusal(answer, account, `delete ${issueLabel(issue)}`, issueLabel(issue))
      const { nodeId, number, owner, repo } = issue
      // No issue came back with the failure, so the record is put together from the approved
      // arguments.
      return recordText({
        nodeId,
        number,
        repo: `${owner}/${repo}`,
        account: login,
        host: domain,
        ...withoutReceipt[applied],
      })
    },
  })

  return { tools: [create, update, remove], executors: [executor] }
}

/**
 * The keys are the two values that appliedOf gives for a write that did or may have taken effect.
 * A further value there would need an entry here.
 */
const withoutReceipt = {
  yes: {
    status: 'deleted',
    hint: 'GitHub deleted it, but the sign-in changed while it ran, so Orvane holds no receipt.',
  },
  maybe: {
    status: 'unconfirmed',
    hint: 'GitHub did not confirm the deletion, so it may or may not have happened. Look the issue up on GitHub before asking again.',
  },
}
