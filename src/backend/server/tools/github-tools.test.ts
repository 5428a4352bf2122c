import { expect, test, vi } from 'vitest'
import { GitHubStandIn } from '#test/kit/hosts/github/github.ts'
import { openProviderPage } from '../handlers/provider/testing/provider-page.ts'
import { rawOf } from './testing/agent-on-task.ts'
import { connectTools } from './testing/test-tools.ts'

vi.setConfig({ testTimeout: 180_000 })

/**
 * Without an origin the account is connected as plain `github` on github.com; with one it becomes
 * a `githubEnterprise` connection.
 */
async function start(origin?: string) {
  const github = new GitHubStandIn(origin)
  const page = await openProviderPage([github])
  const { root, app } = page
  await page.connect(origin ? 'githubEnterprise' : 'github', origin ?? 'github.com', github.addToken('ghp_ada', 'ada'))
  const { id: taskId } = await app.createTask('Mine', '')
  const now = new Date().toISOString()
  // The tools act for session `s`, so this row must exist, and its `taskId` is what makes the task
  // the agent's own.
  root.db.saveSessionMetadata({ id: 's', adapterId: 'a', label: 'Fix', createdAt: now, lastActiveAt: now, taskId })
  return { ...page, ...(await connectTools(root, 's')), github }
}

test.each([undefined, 'https://git.example.com'])(
  'an agent writes issues as the account it names, on %s',
  async (host) => {
    const { root, github, hosts, record, text } = await start(host)
    github.addIssue('ada/app', { title: 'First' })
    // The account is matched regardless of case: "Ada" finds `ada`. For github.com `host` stays
    // undefined.
    const as = { account: 'Ada', host: host && 'git.example.com' }
    const create = { ...as, repo: 'ada/app', title: 'It breaks' }
    await expect(text('github_issue_create', { ...create, account: 'bob' })).rejects.toThrow('Connected: ada.')
    const { url, number } = await record('github_issue_create', create)

    // The full address of an issue already says which host it is on, so none is passed; the short
    // form `ada/app#1` used afterwards comes with `host`.
    expect(
      await record('github_issue_update', { account: 'ada', issue: url, title: 'New', state: 'closed' }),
    ).toMatchObject({
      changed: { title: { from: 'It breaks', to: 'New' }, state: { to: 'closed' } },
    })
    const issue = { ...as, issue: `ada/app#${String(number)}` }
    expect(await record('github_issue_update', { ...issue, state: 'closed' })).toMatchObject({ unchanged: true })
    await expect(text('github_issue_update', { ...as, issue: 'ada/app#99', title: 'x' })).rejects.toThrow(
      'does not exist',
    )
    // The connection is cut for one mutation, so the tool cannot know whether the write landed. It
    // must say so rather than report a plain failure, which would invite a blind retry.
    hosts.intercept('mutation ', 'cut-after', { times: 1 })
    await expect(text('github_issue_update', { ...issue, body: 'Lost' })).rejects.toThrow('may have happened')

    // The outcome reaches the agent as an inbox item, so this waits for the approval to settle and
    // returns the newest item as JSON. Quotes inside its text are therefore escaped in the
    // expectations.
    const approve = async (asked: Record<string, unknown>) => {
      const approvalId = rawOf(asked.approvalId)
      await root.approvals.resolve(approvalId, 'approve')
      await expect.poll(() => root.db.getApproval(approvalId)!.status, { timeout: 60_000 }).toMatch(/approved|changed/)
      return JSON.stringify(root.db.listInboxItems('s').at(-1))
    }
    const asked = await record('github_issue_delete', issue)
    const { catalogue } = root.providerActions.access
    // The same connections under another account name, as if someone else had signed in between
    // the question and the approval.
    const asBob = (await catalogue.listProviders({})).map((provider) => ({
      ...provider,
      connections: provider.connections.map((connection) => ({ ...connection, accountName: 'bob' })),
    }))
    const reconnected = vi.spyOn(catalogue, 'listProviders').mockResolvedValue(asBob)
    expect(await approve(asked)).toContain('ada is no longer connected under the sign-in the user approved')
    reconnected.mockRestore()
    // This deletion succeeding also shows that the refused one before it had left the issue in
    // place.
    expect(await approve(await record('github_issue_delete', issue))).toContain('\\"status\\":\\"deleted\\"')
    await expect(text('github_issue_delete', issue)).rejects.toThrow('does not exist')
    expect(github.faults).toEqual([])
  },
)

test('an agent links a pull request and watches it', async () => {
  const { github, record, text, list } = await start()
  // With no pull request linked to the task there is nothing to watch by default.
  await expect(text('pr_watch')).rejects.toThrow('Your task has no open pull request.')
  const { number } = github.addPullRequest('ada/app', { author: 'ada' })
  const url = `https://github.com/ada/app/pull/${number}`
  // The link must be attached and refreshed first, since the short form `#number` carries no
  // repository and has to be found through the task.
  await record('task_link_update', { attach: [{ url }] })
  expect(await record('task_link_refresh')).toMatchObject({ status: 'refreshed' })
  expect(await record('pr_watch', { pr: `#${number}`, events: ['checks'] })).toMatchObject({ url, status: 'watching' })
  expect((await list('pr_watch_list')).rows).toEqual([{ url, events: ['checks'] }])
  // Needs no argument while just one pull request is watched.
  expect(await record('pr_watch_stop')).toEqual({ stopped: url, watching: 0 })
})
