import { setTimeout as sleep } from 'node:timers/promises'
import type { SweepTarget } from '#backend/providers/integrations/reads/sweep.ts'
import { startConnected } from '#backend/providers/integrations/testing/connected.ts'
import { GitHubStandIn } from '#test/kit/hosts/github/github.ts'
import { GitLabStandIn } from '#test/kit/hosts/gitlab/gitlab.ts'
import type { TestHosts } from '#test/kit/hosts/hosts.ts'
import type { HostAnswer } from '#test/kit/hosts/stand-in.ts'
import type { Bench, BenchRow } from './bench.ts'

const pullRequests = 2000
const hostDelayMs = 200

const bench: Bench = async () => [await largeSweep('GitHub'), await largeSweep('GitLab'), await slowHosts()]

export default bench

async function largeSweep(host: 'GitHub' | 'GitLab'): Promise<BenchRow> {
  const [github, gitlab] = [new GitHubStandIn(), new GitLabStandIn()]
  github.searchLimit = pullRequests
  for (let count = 0; count < pullRequests; count++) {
    // Spread over 20 repositories: 0, 20, 40 and so on go to `app-0`, which makes 100 in each.
    if (host === 'GitHub') github.addPullRequest(`acme/app-${count % 20}`, { author: 'ada' })
    else gitlab.addMergeRequest(`acme/app-${count % 20}`, { author: 'ada' })
  }
  await using world = await startConnected([github, gitlab])
  const { hosts, service } = world
  const providerId = host === 'GitHub' ? 'github' : 'gitlab'
  const connectionId = await world.connect(providerId, (host === 'GitHub' ? github : gitlab).addToken('token', 'ada'))
  const sweep = async () => {
    const { items } = await service.sweepPullRequests({
      targets: [{ providerId, connectionId }],
      filters: ['author'],
      includeReviews: true,
    })
    // A sweep that stopped early would be quick and wrong, so it fails the run.
    if (items.length !== pullRequests) throw new Error(`The sweep found ${items.length} pull requests`)
  }

  replayAnswers(hosts)
  await sweep()
  // Emptied in place, so that the list holds the requests of the second sweep alone. With those of
  // the first, the yardstick would fetch everything twice.
  hosts.requests.length = 0
  await sweep()
  // A copy, because the list can grow with further requests while the loop below walks through it.
  const pages = [...hosts.requests]
  const fetchPages = async () => {
    // The pages are fetched one after another. An empty body becomes `undefined`, since the
    // standard `fetch` refuses a GET with any body, even an empty string.
    for (const { url, method, body } of pages)
      await (await hosts.http.fetch(url, { method, body: String(body) || undefined })).json()
  }
  const what = `a sweep of 2,000 pull requests in ${pages.length} pages on ${host}, against fetching and parsing them`
  return { what, ...(await fastest(15, sweep, fetchPages)), unit: 'ms', wanted: { atMost: 2 } }
}

/** Working an answer out takes a stand-in longer than anything that is measured here. */
function replayAnswers(hosts: TestHosts): void {
  const answers = new Map<string, HostAnswer>()
  hosts.intercept('https', async ({ url, body }, usual) => {
    // The body is part of the key because requests to one address may differ in nothing else, such
    // as the page they ask for.
    const key = `${url.href} ${body.toString()}`
    const known = answers.get(key)
    if (known) return known
    const { json, headers, status } = await usual()
    const answer = {
      status,
      headers: { ...headers, 'content-type': 'application/json' },
      body: Buffer.from(JSON.stringify(json)),
    }
    answers.set(key, answer)
    return answer
  })
}

async function slowHosts(): Promise<BenchRow> {
  const servers = Array.from({ length: 6 }, (_, index) => new GitLabStandIn(`https://code-${index}.example.com`))
  await using world = await startConnected(servers)
  const targets: SweepTarget[] = []
  for (const server of servers) {
    for (let count = 0; count < 10; count++) server.addMergeRequest('acme/app', { author: 'ada' })
    const providerId = 'cloud-gitlab-self-hosted'
    targets.push({
      providerId,
      connectionId: await world.connect(providerId, server.addToken('token', 'ada'), server.url),
    })
  }
  // The delay runs beside the usual work, not after it: an answer worked out in 30 ms takes 200
  // ms, one that needs 250 ms takes 250. It is added after connecting, which it therefore doesn't
  // slow.
  world.hosts.intercept('https', async (_request, usual) => (await Promise.all([usual(), sleep(hostDelayMs)]))[0])
  // Asked in turn, six hosts would take about six times as long as one, far beyond the limit of
  // 1.3.
  const sweep = (some: SweepTarget[]) => () => world.service.sweepPullRequests({ targets: some })
  const what = 'a sweep of six hosts that each answer after 200 ms, against one alone'
  return {
    what,
    ...(await fastest(5, sweep(targets), sweep(targets.slice(0, 1)))),
    unit: 'ms',
    wanted: { atMost: 1.3 },
  }
}

/** The fastest round is the one that the rest of the machine disturbed least. */
async function fastest(rounds: number, ours: () => Promise<unknown>, yardstick: () => Promise<unknown>) {
  const best = { ours: Infinity, yardstick: Infinity }
  for (let round = 0; round < rounds; round++) {
    for (const [side, run] of [
      ['ours', ours],
      ['yardstick', yardstick],
    ] as const) {
      const start = performance.now()
      await run()
      // Only the minimum is kept, so one slow round changes nothing: 410, 205 and 230 ms give 205.
      best[side] = Math.min(best[side], performance.now() - start)
    }
  }
  return best
}
