/*
 * Plays a week on a server whose clock is moved by hand, and compares what became of every issue
 * and review with what was put on the host. Automations wait for issues, some tasks are on hold
 * until a review, and the agents of others watch their pull requests. Each round moves the clock,
 * adds issues and reviews, and may silence the host or restart the server. Afterwards the clock
 * goes on in small steps until all work is done, and only then are the outcomes compared. A loop
 * beside it records how many agents run at once.
 */
import { deepStrictEqual } from 'node:assert'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as sleep } from 'node:timers/promises'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { RequestClient } from '#contract/requests/calls.ts'
import { maxUnattendedAgents } from '#backend/agents/unattended/unattended-queue.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { GitHubStandIn } from '#test/kit/hosts/github/github.ts'
import { startHosts } from '#test/kit/hosts/hosts.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { pageClientAt } from '#test/kit/requests.ts'
import { promptOf, scriptedAgent } from '#test/kit/scripted-agent.ts'
import { startServer } from '#test/kit/server.ts'
import type { Soak } from './soak.ts'

const automationCount = 20
const holdCount = 20
const watchCount = 10
/**
 * The automations take the repositories in turn, so each of the 4 places serves 5 of the 20.
 */
const placeCount = 4
const issuesPerRound = 4
/**
 * Six hours a round make 168 hours, or seven days, in 28 rounds.
 */
const stepMs = 6 * 3_600_000
/** A machine that is busy with other tests takes its time. */
const patienceMs = 3_600_000

/**
 * Each round is a quarter of a day that the machine sleeps through, in which things happen on the host. At the end each has
 * exactly one outcome.
 */
export default {
  what: 'a week in fast motion, in which nobody looks, the host falls silent and the machine sleeps and restarts',
  rounds: 28,
  testedRounds: 2,
  async run(rounds, held) {
    await using world = await openWorld()
    const { github, hosts, server, requests, clock } = world
    const { app, aiTriggers } = requests
    const automations = await Promise.all(
      Array.from({ length: automationCount }, async (_, at) => {
        const label = `topic-${at}`
        const { id } = await aiTriggers.createTrigger({
          name: label,
          provider: 'github',
          query: `repo:acme/app is:issue label:${label}`,
          prompt: `wait 1\nsay ${label}`,
          enabled: true,
          rootFolder: world.places[at % placeCount]!.path,
        })
        return { id, label }
      }),
    )
    /** A task with a pull request of its own. */
    async function openPullRequest(work?: { adapterId: string; prompt: string }) {
      // The host's things bear the moved clock's time, because the server compares them with that
      // clock and not with the real one.
      const pullRequest = github.addPullRequest('acme/app', { createdAt: clock.time(), updatedAt: clock.time() })
      const url = `https://github.com/acme/app/pull/${pullRequest.number}`
      const links = [{ url, kind: 'pr', providerId: 'github' } as const]
      const { task } = await app.launchTask({ taskName: url, repos: [], links, ...work })
      return { taskId: task.id, url, pullRequest, isReviewed: false }
    }
    // These tasks are launched without a prompt or an agent. They only have to wake when their
    // review comes.
    const holds = await Promise.all(Array.from({ length: holdCount }, () => openPullRequest()))
    for (const { taskId, url } of holds) {
      await app.setTaskStage(taskId, 'on-hold', { wake: { on: 'review', prUrl: url } })
    }
    const prompt = promptOf({ do: 'call', tool: 'pr_watch', args: { events: ['reviews'] } })
    const watches: typeof holds = []
    // The server's database is read directly and without the right to write. It is declared after
    // the world, so it is closed before the world is disposed of.
    using database = new DatabaseSync(join(server.dataDir, 'app.db'), { readOnly: true })
    const countWatches = () => database.prepare('SELECT count(*) AS count FROM pr_watches').get()?.count
    // One agent after the other is launched, so the count of stored watches has to equal the
    // number launched so far before the next one starts.
    while (watches.length < watchCount) {
      watches.push(await openPullRequest({ adapterId: 'custom:a', prompt }))
      await waitUntil(async () => countWatches() === watches.length || sleep(500, false), {
        what: 'the agent to watch its pull request',
        timeoutMs: patienceMs,
      })
    }
    /** What the agents of each task were told of their pull request. */
    const readReports = () =>
      database
        .prepare(
          `SELECT session.task_id AS taskId, item.payload FROM inbox_items AS item
          JOIN session_metadata AS session ON session.id = item.session_id WHERE item.kind = 'message'`,
        )
        .all()

    const issues: { label: string; ref: string }[] = []
    let mostAtWork = 0
    // The server cannot answer while it restarts. Such a failed question counts as no sessions, so
    // it neither ends the loop nor lowers the maximum.
    const watching = new AbortController()
    const watch = (async () => {
      while (!watching.signal.aborted) {
        const sessions = await requests.agent.listSessions().catch(() => [])
        mostAtWork = Math.max(mostAtWork, sessions.filter(({ state }) => state === 'running').length)
        await sleep(200)
      }
    })()

    for (let round = 0; round < rounds; round++) {
      // The first answer of the host comes only after things have happened there.
      const speak = round % 3 === 0 ? hosts.intercept('graphql', { status: 503 }) : undefined
      // The clock moves before the times are taken, so what happens in this round is dated after
      // the sleep.
      clock.sleep(stepMs)
      const times = { createdAt: clock.time(), updatedAt: clock.time() }
      for (let count = 0; count < issuesPerRound; count++) {
        const { label } = automations[Math.floor(Math.random() * automationCount)]!
        const { number } = github.addIssue('acme/app', { labels: [label], ...times })
        issues.push({ label, ref: `acme/app#${number}` })
      }
      // Each round reviews one held and one watched pull request, as long as there are any left.
      // In 28 rounds the 10 watches run out after ten and the 20 holds after twenty; in 2 rounds
      // most stay without a review and must stay silent.
      for (const waiting of [holds, watches]) {
        const next = waiting.find(({ isReviewed }) => !isReviewed)
        if (!next) continue
        github.addReview(next.pullRequest, { author: 'bob', state: 'APPROVED', ...times })
        next.pullRequest.updatedAt = clock.time()
        next.isReviewed = true
      }
      // Under the fast clock, intervals of ten seconds or more run every second, so two real
      // seconds leave room for them to come round.
      await sleep(2000)
      // Restarts fall on rounds 1, 5, 9 and so on, the host's silence on 0, 3, 6, 9 and so on. In
      // rounds 9 and 21 the server therefore restarts while the host is still silent.
      if (round % 4 === 1) await server.restart()
      speak?.()
      held()
    }

    const readRuns = async () => {
      const ofAutomations = await Promise.all(
        automations.map(async ({ id, label }) =>
          (await aiTriggers.listTriggerRuns(id, null, 1000)).runs.map((run) => ({ ...run, label })),
        ),
      )
      // An expired run is no outcome. Its issue still needs a run that is done.
      return ofAutomations.flat().filter(({ status }) => status !== 'expired')
    }
    const readTasks = () => Promise.all(holds.map(({ taskId }) => app.getTask(taskId)))
    let state = ''
    await waitUntil(
      async () => {
        const runs = await readRuns()
        // Nothing else moves the clock on.
        clock.sleep(5 * 60_000)
        const awake = (await readTasks()).filter((task) => task?.status === 'active').length
        const finished = runs.filter(({ finishedAt }) => finishedAt).length
        state = `${finished} of ${issues.length} issues are worked on and ${awake} tasks awake: ${JSON.stringify(runs.filter(({ finishedAt }) => !finishedAt).slice(0, 3))}`
        // Reports need only reach their number here. One too many does not hold up the wait until
        // it times out, but fails the comparison below, which shows it.
        const isDone =
          finished === issues.length && awake === countReviewed(holds) && readReports().length >= countReviewed(watches)
        return isDone || sleep(5000, false)
      },
      { what: () => `the end of the week; ${state}`, timeoutMs: patienceMs },
    )
    // The loop has to be over before its maximum is judged and before the server it asks is gone.
    watching.abort()
    await watch

    // Every run becomes a line such as "topic-3 acme/app#12 done". A run that is missing, doubled,
    // failed or made by the wrong automation makes the sorted lists differ.
    const outcomes = (await readRuns()).map(({ label, sourceRef, status }) => `${label} ${sourceRef} ${status}`)
    deepStrictEqual(outcomes.toSorted(), issues.map(({ label, ref }) => `${label} ${ref} done`).toSorted())
    // Both lists follow the order of the holds, so they need no sorting. A reviewed task has
    // exactly one notice, the others have none.
    deepStrictEqual(
      (await readTasks()).map((task) => task?.notices?.map(({ detail }) => detail) ?? []),
      holds.map(({ isReviewed }) => (isReviewed ? ['approved'] : [])),
    )
    // A report without the approval in it gives false, so it cannot stand in for the one that is
    // expected.
    deepStrictEqual(
      readReports()
        .map(({ taskId, payload }) => `${String(taskId)} ${/bob approved/.test(String(payload))}`)
        .toSorted(),
      watches
        .filter(({ isReviewed }) => isReviewed)
        .map(({ taskId }) => `${taskId} true`)
        .toSorted(),
    )
    // The number comes from samples some 200 ms apart, so it is the highest that was seen.
    if (mostAtWork > maxUnattendedAgents) throw new Error(`${mostAtWork} agents were at work at once.`)
  },
} satisfies Soak

const countReviewed = (waiting: readonly { isReviewed: boolean }[]) =>
  waiting.filter(({ isReviewed }) => isReviewed).length

/**
 * Builds the host, the clock, the server and the repositories, in the order in which they need
 * each other. If a step throws, the stack disposes of what exists so far. At the end its contents
 * move to a second stack that lives as long as the world.
 */
async function openWorld() {
  await using stack = new AsyncDisposableStack()
  const github = new GitHubStandIn()
  const pat = github.addToken('ghp_ada', 'ada')
  github.addRepository('acme/app')
  const agent = stack.use(scriptedAgent({ opened: [], woken: [{ do: 'call', tool: 'inbox_read' }] }))
  const folder = stack.use(temporaryFolder())
  const clockFile = join(folder.path, 'clock')
  let aheadMs = 0
  // The same offset serves this process from memory and the server's programs from the file, so
  // both sides agree on the time.
  const clock = {
    time: () => new Date(Date.now() + aheadMs).toISOString(),
    sleep(ms: number) {
      aheadMs += ms
      writeFileSync(clockFile, String(aheadMs))
    },
  }
  // This first millisecond writes the file before a program of the server looks for it.
  clock.sleep(1)
  const hosts = stack.use(
    await startHosts([
      {
        hostNames: github.hostNames,
        // The answer's date also follows the moved clock, or the host would seem to lag behind the
        // server by all the time slept. A request without an answer is passed on as it is.
        async handle(request) {
          const answer = await github.handle(request)
          return answer && { ...answer, headers: { ...answer.headers, date: new Date(clock.time()).toUTCString() } }
        },
      },
    ]),
  )
  // Node takes this module from its options before the program itself. Child programs that inherit
  // the environment load it as well.
  const fastClock = new URL('lonely-week/fast-clock.js', import.meta.url).href
  const server = stack.use(
    await startServer({ env: { ...hosts.env, NODE_OPTIONS: `--import=${fastClock}`, ORVANE_TEST_CLOCK: clockFile } }),
  )
  const requests: Pick<RequestClient, 'agent' | 'aiTriggers' | 'app' | 'provider'> = await pageClientAt(
    server.signInAddress,
  )
  const { app, provider } = requests
  await provider.registerSelfHosted({ providerId: 'github', domain: 'github.com', pat, expectedAccountId: 'local' })
  const { command, args } = agent
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', command, args, env: {}, kind: 'acp' }]))
  const places = []
  for (let count = 0; count < placeCount; count++) {
    const repository = stack.use(await createRepository())
    await app.updateRepo((await app.addRepo({ path: repository.path })).id, { trusted: true })
    places.push(repository)
  }
  const owned = stack.move()
  return {
    github,
    hosts,
    server,
    requests,
    clock,
    places,
    [Symbol.asyncDispose]: () => owned.disposeAsync(),
  }
}
