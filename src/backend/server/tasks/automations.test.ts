/*
 * Runs automations from end to end, with a real back end, real git repositories, a scripted agent,
 * and GitHub and Jira played by local hosts. Most tests build their surroundings with
 * `createWorld`, connect an account, create an automation and check it once before adding items,
 * since what exists at the first check starts nothing. A check returns before its runs are
 * through, so the tests then poll the list of runs or the prompts that the agent received. Prompts
 * such as "say", "wait" and "hang" steer the agent, which lets a test hold a run in a chosen state
 * while it looks at the others.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { AiTriggerInput } from '#common/automations/automation.ts'
import { skippedTriggerNoticesKey } from '#common/automations/run.ts'
import { createLocalAutomationService } from '#backend/tasks/automations/service/local-service.ts'
import type { AutomationServiceError } from '#backend/tasks/automations/service/automation-service.ts'
import { startAccountService } from '#test/kit/account-service.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { withGitOverHttp } from '#test/kit/hosts/git-over-http.ts'
import { GitHubStandIn } from '#test/kit/hosts/github/github.ts'
import { startHosts } from '#test/kit/hosts/hosts.ts'
import { createJira } from '#test/kit/hosts/jira/jira.ts'
import type { StandIn } from '#test/kit/hosts/stand-in.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { pageClientAt } from '#test/kit/requests.ts'
import { scriptedAgent } from '#test/kit/scripted-agent.ts'
import { startServer } from '#test/kit/server.ts'
import { openProviderPage } from '../handlers/provider/testing/provider-page.ts'
import { openTaskPage } from '../handlers/tasks/testing/task-page.ts'
import { openTestBackend } from '../testing/test-backend.ts'

vi.setConfig({ testTimeout: 600_000 })
/**
 * For polls that wait on a whole run. At 150 seconds it stays well below the 600 of a test, so a
 * poll that fails can report the last value it saw before the test itself times out.
 */
const soon = { timeout: 150_000 }

type App = Awaited<ReturnType<typeof pageClientAt>>['app']

/**
 * The start in 2099 keeps the schedule from coming due by itself, so its runs come from the calls
 * of `runNow`.
 */
const daily = {
  name: 'Nightly',
  provider: 'schedule',
  prompt: 'say Tidied',
  enabled: true,
  scheduleRRule: 'FREQ=DAILY;BYHOUR=3;BYMINUTE=0',
  scheduleTimezone: 'Europe/Madrid',
  scheduleStartDate: '2099-01-01',
} as const satisfies AiTriggerInput
const onGitHub = {
  name: 'Triage',
  provider: 'github',
  query: 'repo:acme/app',
  prompt: 'say Seen',
  enabled: true,
} as const
/**
 * Gives comments and changes a time after the checks that were already made, and a fixed order
 * among themselves: `later(10)` comes before `later(20)`, however fast the test gets there.
 */
const later = (seconds: number) => new Date(Date.now() + seconds * 1000).toISOString()

/** Starts a GitHub that also serves the public repository acme/app to git, and a scripted agent. */
async function createWorld() {
  const github = new GitHubStandIn()
  const token = github.addToken('ghp_ada', 'ada')
  const [served, repository, agent] = [temporaryFolder(), await createRepository(), scriptedAgent({ opened: [] })]
  // A `using` declaration would remove the folders as soon as this function returns, while the
  // test still needs them.
  onTestFinished(() => [served, repository, agent].forEach((each) => each[Symbol.dispose]()))
  const bare = join(served.path, 'acme/app.git')
  execFileSync('git', ['clone', '--quiet', '--bare', repository.path, bare])
  // The origin is what links this local repository to acme/app, so that runs for items of that
  // repository find a clone to work in.
  await repository.git('remote', 'add', 'origin', 'https://github.com/acme/app.git')
  const forGit = withGitOverHttp(github, { root: served.path, authorization: 'anybody' })
  const standIn: StandIn = {
    hostNames: github.hostNames,
    // Requests below the repository's path are git traffic, and get the one authorization that
    // `forGit` accepts, whatever they carried. That makes the repository public. Everything else
    // goes to the API of GitHub.
    handle: (request) =>
      request.url.pathname.startsWith('/acme/app.git/')
        ? forGit.handle({ ...request, headers: { ...request.headers, authorization: 'anybody' } })
        : github.handle(request),
  }
  return {
    github,
    token,
    repository,
    agent,
    bare,
    standIn,
    // Makes the scripted agent and the repository known to the back end. `this: void` lets tests
    // take the function out of the object. The agent's id `a` becomes `custom:a` where an
    // automation names its agent.
    async furnish(this: void, app: App) {
      const { command, args } = agent
      const agents = [{ id: 'a', name: 'Scripted', command, args, env: {}, kind: 'acp' }]
      await app.setSetting(customAgentsKey, JSON.stringify(agents))
      await app.updateRepo((await app.addRepo({ path: repository.path })).id, { trusted: true })
    },
    // One JSON text for each prompt, in the order received and across all sessions, so tests can
    // count turns as well as search their words.
    prompts: () => agent.received('session/prompt').map(({ params }) => JSON.stringify(params.prompt)),
  }
}

test('on the built server old issues start nothing, and each new one is settled once, wherever it is killed', async () => {
  const { github, token, standIn, furnish, prompts } = await createWorld()
  // These exist before the first check, which takes note of them without starting runs. The empty
  // list after that check depends on this order.
  for (let count = 0; count < 150; count++) github.addIssue('acme/app')
  await using hosts = await startHosts([standIn])
  await using server = await startServer({ env: hosts.env })
  const { app, provider, aiTriggers } = await pageClientAt(server.signInAddress)
  await furnish(app)
  const connection = {
    providerId: 'github',
    domain: 'github.com',
    expectedAccountId: 'local',
    storage: 'local',
  } as const
  await provider.registerSelfHosted({ ...connection, pat: token })
  // The wait keeps the agent's turn going after its prompt has arrived, so that the second restart
  // falls into a working turn.
  const { id } = await aiTriggers.createTrigger({ ...onGitHub, prompt: 'wait 3\nsay Seen' })
  const runs = async () => (await aiTriggers.listTriggerRuns(id, null, 10)).runs
  expect(await aiTriggers.runTriggerNow(id)).toMatchObject({ lastRunStatus: 'success' })
  expect(await runs()).toEqual([])

  // The item is read between the claim and the launch.
  const endHang = hosts.intercept(({ body }) => body.includes('issue(') || body.includes('issueOrPullRequest('), 'hang')
  const { number } = github.addIssue('acme/app', { title: 'The total is off' })
  await aiTriggers.runTriggerNow(id)
  // The item can't be read while the host hangs, so the run stays claimed, and the restart cuts it
  // off before an agent was launched. The hang ends only after the restart, or the first process
  // could still get its answer and go on.
  await expect.poll(runs, soon).toMatchObject([{ status: 'claimed' }])
  await server.restart()
  endHang()
  await expect.poll(prompts, soon).toHaveLength(1)
  await server.restart()
  // The claim that the first restart cut off is given up in favour of a new run for the same
  // issue. Runs are listed with the newest first, so the replaced one comes second.
  const replaced = { status: 'expired', expiredCause: 'superseded' }
  await expect.poll(runs, soon).toMatchObject([{ status: 'done', sourceRef: `acme/app#${number}` }, replaced])
  await aiTriggers.runTriggerNow(id)
  const [{ taskId } = {}, ...older] = await runs()
  // One older run and one prompt in total: neither the second restart nor another check has given
  // the issue a second turn.
  expect([older.length, prompts().length]).toEqual([1, 1])
  expect(await aiTriggers.listLaunchedTasks()).toEqual([{ taskId, triggerId: id }])
  expect(await app.getTask(taskId!)).toMatchObject({
    name: 'The total is off',
    issueLinks: [{ identifier: `${number}` }],
  })
})

test("items follow up their tasks when others change them, and a pull request's run starts where it is safe", async () => {
  const { github, token, standIn, furnish, prompts, repository, bare } = await createWorld()
  const jira = createJira()
  const { root, app, connect } = await openProviderPage([standIn, jira])
  await furnish(app)
  await connect('github', 'github.com', token)
  await connect('jira', jira.url, jira.token)
  const { aiTriggers } = root
  /** Checks an automation, and answers its runs, the newest first, once there are this many and all have ended. */
  async function check(id: string, count: number) {
    expect(await aiTriggers.runNow(id)).toMatchObject({ lastRunStatus: 'success' })
    const list = async () => (await aiTriggers.listRuns(id, null, 20)).runs
    // `every` is true for an empty list, so a count of 0 passes at once. The runs of this check
    // must be listed by the time `runNow` returns; otherwise the poll would be content with the
    // older, ended ones and the count would be too low.
    await expect.poll(async () => (await list()).every(({ finishedAt }) => finishedAt), soon).toBe(true)
    expect(await list()).toHaveLength(count)
    return list()
  }
  // Takes the first worktree of the task, and fails if the task has none or its worktree has no
  // path. The empty default merely satisfies the optional `taskId` of a run.
  const worktreeOf = (taskId = '') => root.db.getWorktree(root.db.getTaskWorktreeEntries(taskId)[0]!.worktreeId)!.path!

  const { id } = await aiTriggers.create({ ...onGitHub, query: 'is:open sort:created-asc', taskGroup: 'Triage' })
  await check(id, 0)
  const issue = github.addIssue('acme/app')
  const [first] = await check(id, 1)
  expect(first).toMatchObject({ status: 'done' })
  expect(await app.getTask(first!.taskId!)).toMatchObject({ groupId: root.db.listTaskGroups()[0]!.id })
  expect(root.taskStages.getStage(first!.taskId!).explicit).toMatchObject({ stage: 'done', source: 'automation' })
  // The token belongs to ada, so this is a change by the account's own user. It starts nothing,
  // and the count stays at 1.
  github.addComment(issue, { author: 'ada', createdAt: later(10) })
  await check(id, 1)
  // Bob's comment has to count although a comment by the account's own user follows it. Looking at
  // the latest change alone would miss it.
  github.addComment(issue, { author: 'bob', createdAt: later(20) })
  github.addComment(issue, { author: 'ada', createdAt: later(30) })
  expect((await check(id, 2))[0]).toMatchObject({ status: 'done', taskId: first!.taskId })
  expect(prompts()[1]).toContain('The item has changed since your last turn.')

  await repository.addBranch('topic', { 'topic.txt': '' })
  // The first pull request comes from a branch of acme/app itself, the second from another
  // repository. Both carry the same commit, so differences in the outcome come from
  // `headRepository`.
  for (const [at, headRepository] of ['acme/app', 'mallory/app'].entries()) {
    const pullRequest = github.addPullRequest('acme/app', { headRef: 'topic', headRepository })
    const { number } = pullRequest
    // GitHub offers the code of a pull request under this ref, including one from another
    // repository, so the bare repository needs it before the run fetches.
    await repository.git('push', '--quiet', bare, `topic:refs/pull/${number}/head`)
    // Two runs exist already, so the pull requests bring the total to 3 and then 4.
    const [run] = await check(id, 3 + at)
    const ref = at === 0 ? `refs/orvane/pull/${number}` : `refs/orvane/strangers-pull/${number}`
    expect(run).toMatchObject({ status: 'done', sourceKind: 'pr' })
    // For a branch of the repository itself the run starts on its code. For the other one the
    // worktree lacks `topic.txt`, and the prompt names the ref under which the code can be found.
    expect(existsSync(join(worktreeOf(run!.taskId), 'topic.txt'))).toBe(at === 0)
    expect(prompts().at(-1)).toContain(at === 0 ? 'is topic on origin' : ref)
    // Also once its agent has taken the code from there.
    const path = worktreeOf(run!.taskId)
    await repository.git('-C', path, 'merge', '--quiet', '--no-edit', ref)
    expect(await root.placeTrust.mayRunCodeOf(path)).toBe(at === 0)
    if (at === 0) continue

    // What its author adds is fetched for the next turn.
    await repository.addBranch('more', { 'more.txt': '' })
    // Forced, since the new branch need not descend from the commit that the pull request had
    // before.
    await repository.git('push', '--quiet', '--force', bare, `more:refs/pull/${number}/head`)
    // From here on the new commit is reached through the ref that the run fetches, so finding
    // `more.txt` below proves that this ref was updated.
    await repository.git('branch', '--quiet', '-D', 'more')
    github.addComment(pullRequest, { author: 'bob', createdAt: later(40) })
    expect((await check(id, 5))[0]).toMatchObject({ status: 'done', taskId: run!.taskId })
    expect(prompts().at(-1)).toContain(ref)
    const other = await repository.addWorktree('other')
    await repository.git('-C', other, 'merge', '--quiet', '--no-edit', ref)
    // Any fetch rewrites FETCH_HEAD. Fetching main replaces whatever it said of the pull request,
    // so the verdict below has to come from somewhere else.
    await repository.git('fetch', '--quiet', bare, 'main')
    expect(existsSync(join(other, 'more.txt'))).toBe(true)
    // This worktree was made by hand and not by a run, yet taking in the commits of the pull
    // request is enough to change the answer.
    expect(await root.placeTrust.mayRunCodeOf(other)).toBe(false)
  }

  // The query names no repository, so it also finds an issue of one that has no clone here. Its
  // run is recorded as failed, with a notice, and isn't dropped.
  github.addIssue('stranger/trap')
  expect((await check(id, 6))[0]).toMatchObject({ status: 'failed', skippedHere: 'repo-not-cloned' })
  expect(root.db.getSetting(skippedTriggerNoticesKey)).toContain("stranger/trap isn't on this computer")
  expect(github.faults).toEqual([])

  const query = 'project in ("SHOP") order by created'
  const tickets = { ...onGitHub, provider: 'jira', domain: jira.url, query, rootFolder: repository.path } as const
  jira.addIssue('SHOP-1')
  const { id: ofJira } = await aiTriggers.create(tickets)
  await check(ofJira, 0)
  const ticket = jira.addIssue('SHOP-2')
  expect(await check(ofJira, 1)).toMatchObject([{ status: 'done', sourceUrl: `${jira.url}/browse/SHOP-2` }])
  // The first change is by the connected user and leaves one run; the second, by Bob, brings the
  // total to 2. That is what `1 + at` expects.
  for (const [at, author] of [jira.me, { id: 'bob', displayName: 'Bob' }].entries()) {
    ticket.updated = later(10 + at)
    ticket.changes = [{ created: ticket.updated, author }]
    await check(ofJira, 1 + at)
  }
  // With `runOnce`, a later update of a ticket that already had its run adds none, so the total
  // stays at 2.
  await aiTriggers.update(ofJira, { ...tickets, runOnce: true })
  ticket.updated = later(60)
  await check(ofJira, 2)
})

test('a flood of items takes the machine a few agents at a time, and leaves room for other automations', async () => {
  const { github, token, standIn, furnish, prompts, repository } = await createWorld()
  const { root, app, connect } = await openProviderPage([standIn])
  await furnish(app)
  await connect('github', 'github.com', token)
  const { aiTriggers } = root
  const { id } = await aiTriggers.create({ ...onGitHub, prompt: 'hang' })
  await aiTriggers.runNow(id)
  for (let count = 0; count < 6; count++) github.addIssue('acme/app')
  await aiTriggers.runNow(id)
  // One after the other, each with all that a new worktree takes.
  for (let started = 1; started <= 5; started++) {
    await expect.poll(() => prompts().length, soon).toBeGreaterThanOrEqual(started)
  }
  const { id: other } = await aiTriggers.create({ ...daily, rootFolder: repository.path })
  await aiTriggers.runNow(other)
  const runsOf = async (triggerId: string) => (await aiTriggers.listRuns(triggerId, null, 10)).runs
  await expect.poll(() => runsOf(other), soon).toMatchObject([{ status: 'done' }])
  const flood = await runsOf(id)
  // Six issues and five places: the newest run waits while five agents hang. The other automation
  // got its turn in spite of that.
  expect(flood.map(({ status }) => status)).toEqual(['queued', ...Array<string>(5).fill('running')])

  // The last in the list is the oldest run. Cancelling its turn frees a place for the queued one.
  // The prompts then number 7: five from the start, one of the schedule, and the sixth issue's.
  const [session] = root.agent.listTaskSessions(flood.at(-1)!.taskId!)
  await root.agent.cancel(session!.id)
  await expect.poll(() => prompts().length, soon).toBe(7)
})

test('while one repository waits for its silent host, the runs of another one go on', async () => {
  const { github, token, standIn, furnish } = await createWorld()
  const { root, app, connect, hosts } = await openProviderPage([standIn])
  await furnish(app)
  await connect('github', 'github.com', token)
  using other = await createRepository()
  await app.updateRepo((await app.addRepo({ path: other.path })).id, { trusted: true })
  const { aiTriggers } = root
  const newest = async (triggerId: string) => (await aiTriggers.listRuns(triggerId, null, 1)).runs[0]
  const { id } = await aiTriggers.create(onGitHub)
  await aiTriggers.runNow(id)
  // Set only after the first check, and just for git traffic. The API still answers, so the issue
  // is found and its run gets stuck when it fetches.
  hosts.intercept('/acme/app.git/', 'hang')
  github.addIssue('acme/app')
  await aiTriggers.runNow(id)
  // Waits until git has really asked the silent host. Otherwise the other run might finish before
  // this one is stuck, and the test would prove nothing.
  await expect.poll(() => hosts.requestsTo('/acme/app.git/').length, soon).toBeGreaterThan(0)
  const { id: elsewhere } = await aiTriggers.create({ ...daily, rootFolder: other.path })
  await aiTriggers.runNow(elsewhere)
  await expect.poll(() => newest(elsewhere), soon).toMatchObject({ status: 'done' })
  expect(await newest(id)).toMatchObject({ status: 'claimed' })
})

test('a run that goes on with an agent that waits to start says why, and holds up no other run', async () => {
  const { github, token, standIn, furnish, agent, repository } = await createWorld()
  const { root, app, connect } = await openProviderPage([standIn])
  await furnish(app)
  await connect('github', 'github.com', token)
  const { aiTriggers, db } = root
  const own = { id: 'a', name: 'Scripted', command: agent.command, args: agent.args, env: {}, kind: 'acp' }
  // The change applies to agent `a` alone. Agent `b` always stays able to start, so it can show
  // that other runs aren't held up.
  const setUp = (change: object) =>
    db.setSetting(
      customAgentsKey,
      JSON.stringify([
        { ...own, ...change },
        { ...own, id: 'b', name: 'Other' },
      ]),
    )
  const newest = async (triggerId: string) => (await aiTriggers.listRuns(triggerId, null, 1)).runs[0]
  setUp({})
  const { id } = await aiTriggers.create({ ...onGitHub, agentConfig: { adapterId: 'custom:a' } })
  await aiTriggers.runNow(id)
  const issue = github.addIssue('acme/app')
  await aiTriggers.runNow(id)
  await expect.poll(() => newest(id), soon).toMatchObject({ status: 'done' })
  // With its agent stopped, the next run in this task has to start it again, which is where the
  // wait can occur.
  await root.agent.stopTaskAgents([(await newest(id))!.taskId!])

  const locked = Buffer.concat([Buffer.of(1), Buffer.alloc(60)]).toString('base64')
  // Now the environment of agent `a` counts as sealed and its value can't be opened, so the agent
  // waits for its secrets.
  setUp({ env: { KEY: locked }, envSealed: true })
  const withOther = { agentConfig: { adapterId: 'custom:b' } }
  // The automation now names agent `b`, but a run that follows up an issue goes on with the agent
  // its task already has. The wait for secrets shows this, since `b` has no environment that could
  // need any.
  await aiTriggers.update(id, { ...onGitHub, ...withOther })
  github.addComment(issue, { author: 'bob', createdAt: later(10) })
  await aiTriggers.runNow(id)
  await expect.poll(() => newest(id), soon).toMatchObject({ status: 'running', waitsFor: [{ fact: 'secrets' }] })
  const { id: other } = await aiTriggers.create({ ...daily, ...withOther, rootFolder: repository.path })
  await aiTriggers.runNow(other)
  await expect.poll(() => newest(other), soon).toMatchObject({ status: 'done' })
  // Makes agent `a` startable again. The waiting run has to notice this by itself, as no further
  // check is asked for.
  setUp({})
  await expect.poll(() => newest(id), soon).toMatchObject({ status: 'done' })
})

test('new items of a renamed repository are worked on in the clone that has its former name', async () => {
  const { github, token, standIn, furnish } = await createWorld()
  const { root, app, connect } = await openProviderPage([standIn])
  await furnish(app)
  await connect('github', 'github.com', token)
  const { aiTriggers } = root
  // Unlike `repo:acme/app`, this query still finds the issue once the repository has its new name.
  const { id } = await aiTriggers.create({ ...onGitHub, query: 'is:open' })
  await aiTriggers.runNow(id)
  // What answers as acme/shop is the entry made for acme/app, while the origin of the local clone
  // still has the former name.
  github.repositories.set('acme/shop', github.addRepository('acme/app', { name: 'shop' }))
  const { number } = github.addIssue('acme/shop')
  await aiTriggers.runNow(id)
  const done = expect.objectContaining({ status: 'done', sourceRef: `acme/shop#${number}` })
  await expect.poll(async () => (await aiTriggers.listRuns(id, null, 5)).runs, soon).toContainEqual(done)
})

test('what somebody adds to an item while its agent works gets a run after that', async () => {
  const { github, token, standIn, furnish, prompts, repository } = await createWorld()
  const { root, app, connect } = await openProviderPage([standIn])
  await furnish(app)
  await connect('github', 'github.com', token)
  const { aiTriggers } = root
  const runsOf = async (triggerId: string) => (await aiTriggers.listRuns(triggerId, null, 10)).runs
  const { id } = await aiTriggers.create({ ...onGitHub, prompt: 'hang' })
  await aiTriggers.runNow(id)
  const issue = github.addIssue('acme/app')
  await aiTriggers.runNow(id)
  // The comment must come while the first turn is under way. Added earlier, it could become part
  // of the first run and no second one would be due.
  await expect.poll(() => prompts().length, soon).toBe(1)
  github.addComment(issue, { author: 'bob', createdAt: later(10) })
  await aiTriggers.runNow(id)

  // Its run is older, and would have been taken before this one.
  const { id: other } = await aiTriggers.create({ ...daily, rootFolder: repository.path })
  await aiTriggers.runNow(other)
  // The queued run would come first by age. That the schedule's run finishes shows that the queued
  // one is passed over while its task is busy, and doesn't block those behind it.
  await expect.poll(() => runsOf(other), soon).toMatchObject([{ status: 'done' }])
  const [next, first] = await runsOf(id)
  expect([next?.status, first?.status]).toEqual(['queued', 'running'])
  await root.agent.cancel(root.agent.listTaskSessions(first!.taskId!)[0]!.id)
  await expect.poll(async () => (await runsOf(id))[0]?.status, soon).toBe('running')
})

test('a query that the host refuses says why', async () => {
  const jira = createJira()
  const { root, connect } = await openProviderPage([jira])
  await connect('jira', jira.url, jira.token)
  const { aiTriggers } = root
  // One character above the limit of 256, so the automation is refused when it is created. The
  // unknown project below is found out only by the host, and appears as the error of a check.
  await expect(aiTriggers.create({ ...onGitHub, query: 'x'.repeat(257) })).rejects.toThrow('over 256 characters')
  const ofJira = { ...onGitHub, provider: 'jira', domain: jira.url, rootFolder: '/' } as const
  const { id } = await aiTriggers.create({ ...ofJira, query: 'project in ("GONE")' })
  expect(await aiTriggers.runNow(id)).toMatchObject({
    lastRunStatus: 'failed',
    lastRunError: expect.stringContaining("'GONE' does not exist"),
  })
  jira.addIssue('SHOP-1')
  await aiTriggers.update(id, { ...ofJira, query: 'project in ("SHOP")' })
  const mended = await aiTriggers.runNow(id)
  // A check that succeeds also clears the error of the one before.
  expect([mended.lastRunStatus, mended.lastRunError]).toEqual(['success', undefined])
})

test('a clone and a plain folder are worked in only once the person trusts them', async () => {
  const { github, token, standIn, furnish, agent, repository } = await createWorld()
  const { root, app, connect } = await openProviderPage([standIn])
  using folder = temporaryFolder()
  await furnish(app)
  // Takes away the repository that `furnish` added, so the run for acme/app finds no clone and the
  // back end makes one itself.
  await app.removeRepo(root.db.getRepos()[0]!.id)
  await connect('github', 'github.com', token)
  const { aiTriggers, db } = root
  async function fire(id: string) {
    // `runNow` has to record the new run before it returns. Otherwise the newest run would still
    // be the previous one, which has ended, and the poll would answer with that.
    await aiTriggers.runNow(id)
    const newest = async () => (await aiTriggers.listRuns(id, null, 1)).runs[0]
    await expect.poll(async () => (await newest())?.finishedAt, soon).toBeDefined()
    return newest()
  }
  const untrusted = { status: 'failed', failureReason: expect.stringMatching(/trust/i) }
  const workedIn = () => agent.received('session/new').at(-1)!.params.cwd

  const { id } = await aiTriggers.create(onGitHub)
  await aiTriggers.runNow(id)
  github.addIssue('acme/app')
  expect(await fire(id)).toMatchObject(untrusted)
  // The refused run leaves its clone behind, listed but not trusted, so that the person can decide
  // on it. No task was created.
  expect([db.getRepos(), await app.listTasks()]).toMatchObject([[{ name: 'app', trusted: false }], []])
  const [clone] = db.getRepos()
  // A second clone of the same repository, which the person does trust. The next run succeeds
  // although the first clone is still untrusted.
  await app.updateRepo((await app.addRepo({ path: repository.path })).id, { trusted: true })
  github.addIssue('acme/app')
  expect(await fire(id)).toMatchObject({ status: 'done' })
  await app.trustLocations([{ kind: 'repo', id: clone!.id }])
  github.addIssue('acme/app')
  expect(await fire(id)).toMatchObject({ status: 'done' })
  expect(existsSync(join(workedIn() as string, 'README.md'))).toBe(true)

  const { id: ofFolder } = await aiTriggers.create({ ...daily, rootFolder: folder.path })
  expect(await fire(ofFolder)).toMatchObject(untrusted)
  // As with the clone, the refused run has already listed the folder, which gives the person an
  // entry to trust.
  const [plain] = db.listFsResources()
  await app.trustLocations([{ kind: 'folder', id: plain!.id }])
  const { taskId } = (await fire(ofFolder))!
  // The elements are evaluated from left to right, so the folder is that of the previous run, read
  // before the second one starts. A plain folder's schedule also goes on in the same task.
  expect([workedIn(), await fire(ofFolder)]).toMatchObject([plain!.path, { status: 'done', taskId }])
})

test('a schedule goes on in its task on a fresh base, and what cannot run says why', async () => {
  const { root, repository, path, prompts, locks } = await openTaskPage()
  const { aiTriggers, db } = root
  // This has the form of a refspec and not of a branch name. It is refused on saving, before git
  // could be given it.
  await expect(aiTriggers.create({ ...daily, baseBranch: '+refs/*:x' })).rejects.toThrow('not a name that git accepts')
  await expect(aiTriggers.create({ ...daily, scheduleTimezone: 'Mars' })).rejects.toThrow('time zone')
  const input = { ...daily, rootFolder: path }
  const { id } = await aiTriggers.create(input)
  const newest = async () => (await aiTriggers.listRuns(id, null, 1)).runs[0]!
  async function fire(change: Partial<AiTriggerInput> = {}) {
    // Each call writes the whole input again, so a change holds for a single run and the next
    // plain `fire()` is back to the usual settings.
    await aiTriggers.update(id, { ...input, ...change })
    await aiTriggers.runNow(id)
    await expect.poll(async () => (await newest()).finishedAt, soon).toBeDefined()
    return newest()
  }

  const { taskId = '', status } = await fire()
  const folder = db.getWorktree(db.getTaskWorktreeEntries(taskId)[0]!.worktreeId)!.path!
  // Committed after the first run. The second one keeps the task, and its worktree must
  // nevertheless contain this file.
  await repository.commit({ 'news.txt': '' })
  expect([status, await fire()]).toMatchObject(['done', { status: 'done', taskId }])
  expect(existsSync(join(folder, 'news.txt'))).toBe(true)
  // Stops the task's agents first, so that what decides over the worktree is its content and not
  // an agent at work in it.
  async function survives() {
    await root.agent.stopTaskAgents([taskId])
    await root.tasks.reclaimAutomationWorktrees(taskId, [db.getTaskWorktreeEntries(taskId)[0]!.worktreeId], true)
    return existsSync(folder)
  }
  // A file that isn't committed is work that could be lost, so the worktree stays. Once the file
  // is gone, the worktree is removed.
  writeFileSync(join(folder, 'draft.txt'), 'work')
  expect(await survives()).toBe(true)
  rmSync(join(folder, 'draft.txt'))
  expect(await survives()).toBe(false)
  expect(await fire()).toMatchObject({ status: 'done', taskId })
  expect(await locks()).toEqual([expect.stringContaining(taskId)])
  // `rmSync` throws if the file doesn't exist, so this also shows that the last run restored the
  // worktree at its former path. Deleting a committed file leaves an open change, and the next run
  // takes a new task and lets this one be.
  rmSync(join(folder, 'news.txt'))
  const { taskId: next = '' } = await fire()
  expect(next).not.toBe(taskId)

  // As while its drive is unplugged.
  const { id: worktreeId, path: away } = db.getWorktree(db.getTaskWorktreeEntries(next)[0]!.worktreeId)!
  // Moves the parent folder, so the worktree can't be reached at its path although its files still
  // exist. The next run gets another task.
  renameSync(dirname(away!), `${dirname(away!)}-unplugged`)
  db.markWorktreeGone(worktreeId)
  expect((await fire()).taskId).not.toBe(next)

  expect(await fire({ baseBranch: 'x' })).toMatchObject({
    status: 'failed',
    failureReason: "Base branch 'x' was not found.",
  })
  // These failures are told apart by a code, and come before an agent is prompted, which matters
  // for the count of prompts below.
  expect(await fire({ prompt: '', actionId: 'gone' })).toMatchObject({ failureCode: 'action-deleted' })
  expect(await fire({ rootFolder: join(path, 'gone') })).toMatchObject({ failureCode: 'root-folder-missing' })
  expect(await fire({ prompt: '{"do":"die"}' })).toMatchObject({ status: 'failed' })

  await aiTriggers.update(id, { ...input, prompt: '{"do":"hang"}' })
  await aiTriggers.runNow(id)
  // The seventh prompt is the hanging one: five runs ended well and one agent died, while the
  // three runs with a bad branch, action or folder sent none.
  await prompts(7)
  const working = await newest()
  expect(working.status).toBe('running')
  // The schedule's earlier run still hangs, so this one is dismissed at once and doesn't wait
  // behind it.
  expect(await fire()).toMatchObject({ status: 'dismissed', failureReason: "the schedule's last run is still working" })
  await root.agent.cancel(root.agent.listTaskSessions(working.taskId!)[0]!.id)
  // The limit of 1 is used up by the newest run, the dismissed one. The second entry is there
  // because its task was asked for by id.
  await expect
    .poll(async () => (await aiTriggers.listAutomationRuns(1, [working.taskId!]))[1], soon)
    .toMatchObject({ runId: working.runId, status: 'dismissed', failureReason: "the agent's turn was stopped" })
})

test('what the person let the agent of an automation do while they worked with it ends with the next run', async () => {
  const modes = { currentModeId: 'ask', availableModes: ['ask', 'anything'].map((id) => ({ id, name: id })) }
  const { root, path, agent } = await openTaskPage({ session: { modes } })
  const { id } = await root.aiTriggers.create({ ...daily, rootFolder: path })
  async function fire() {
    await root.aiTriggers.runNow(id)
    const newest = async () => (await root.aiTriggers.listRuns(id, null, 1)).runs[0]!
    await expect.poll(async () => (await newest()).finishedAt, soon).toBeDefined()
    return newest()
  }
  const { taskId = '' } = await fire()
  const [session] = root.agent.listTaskSessions(taskId)
  // Done as the person would do it, between two runs, in the session that the next run goes on
  // with.
  await root.agent.setSessionMode(session!.id, 'anything')
  expect(await fire()).toMatchObject({ status: 'done', taskId })
  expect(root.agent.findSessionRecord(session!.id)).toMatchObject({ currentModeId: 'ask' })
  // The first request is the person's, the second resets the mode for the next run. The reset must
  // reach the agent too, and not just the stored record.
  expect(agent.received('session/set_mode').map(({ params }) => params.modeId)).toEqual(['anything', 'ask'])
})

test('a schedule runs also right after the default branch was renamed on the remote', async () => {
  const { root, repository, path } = await openTaskPage()
  const remote = await repository.addRemote()
  // The local note of the remote's default branch says main, and the rename on the remote doesn't
  // change it. The run therefore meets a name that the remote no longer has.
  await repository.git('remote', 'set-head', 'origin', 'main')
  await repository.git('-C', remote, 'branch', '--move', 'main', 'trunk')
  const { id } = await root.aiTriggers.create({ ...daily, rootFolder: path })
  await root.aiTriggers.runNow(id)
  const newest = async () => (await root.aiTriggers.listRuns(id, null, 1)).runs[0]!
  await expect.poll(async () => (await newest()).finishedAt, soon).toBeDefined()
  expect(await newest()).toMatchObject({ status: 'done' })
})

test("with an account service the automations are the account's, and run here all the same", async () => {
  // A second back end, of which only the database and the logger are used. It stores what the
  // account service would store.
  const { db, logger } = openTestBackend().root
  // The test uses a schedule, which needs no search. A query for items would fail here at once.
  const searchItems = () => Promise.reject(new Error('No queries here'))
  const { service } = createLocalAutomationService({ db, logger, searchItems, now: Date.now, onFired() {} })
  using accounts = await startAccountService()
  // Placed before the other routes, and answers undefined for paths that aren't about automations,
  // so that those routes get their turn.
  accounts.routes.unshift(async ({ url, body }) => {
    // A path like `/v1/automations/getRun` splits into an empty text and `getRun`. Any other path
    // stays in one piece, which leaves `name` undefined.
    const [, name] = url.pathname.split('/v1/automations/')
    if (!name) return undefined
    return service(name as 'getRun', body as never).then(
      (data) => [200, { data }],
      ({ kind, message }: AutomationServiceError) => [kind === 'conflict' ? 409 : 404, { message }],
    )
  })
  // Has to come before the page is opened, because the back end chooses between the account's
  // automations and local ones when its services are created.
  vi.stubEnv('ORVANE_ACCOUNT_URL', accounts.url)
  const { root, path } = await openTaskPage()
  await expect(root.aiTriggers.list()).rejects.toThrow('Sign in to use automations.')
  root.accounts.holders.setAccessToken(accounts.addAccount('ada'), null)
  // The back end that lends its database must not run it too.
  const { id, onThisMachine } = await root.aiTriggers.create({ ...daily, rootFolder: path, runHere: true })
  await root.aiTriggers.runNow(id)
  await expect.poll(() => root.aiTriggers.listAutomationRuns(10, []), soon).toMatchObject([{ status: 'done' }])
  // The automation runs on this machine and launched one task here, but the local table is empty,
  // since it is stored with the account.
  expect([onThisMachine, root.db.listLocalAutomations(), root.aiTriggers.listLaunchedTasks().length]).toEqual([
    true,
    [],
    1,
  ])
})
