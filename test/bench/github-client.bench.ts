import { toTokenWithInfo } from '#backend/providers/clients/core/token.ts'
import { createGitHubApi } from '#backend/providers/clients/github/app/github-api.ts'
import { tailBytes } from '#backend/providers/clients/github/checks/check-logs.ts'
import { createGitHubInstallations } from '#backend/providers/clients/github/host/installations.ts'
import { GitHubStandIn } from '#test/kit/hosts/github/github.ts'
import { startHosts } from '#test/kit/hosts/hosts.ts'
import type { Bench } from './bench.ts'

/**
 * Has to be even: the median is read at index `rounds / 2`, here 100, and half an odd number is no
 * index, so the time would fall back to 0.
 */
const rounds = 200
const logBytes = 200 * 1024 * 1024

/** Runs both in turns, so that a busy machine slows both. Answers the median time of each. */
async function compare(ours: () => Promise<unknown>, yardstick: () => Promise<unknown>) {
  const times: [number[], number[]] = [[], []]
  for (let round = 0; round < rounds; round++) {
    // Side 0 is the client and side 1 the yardstick, in the order in which the result is taken
    // apart below.
    for (const [side, run] of [ours, yardstick].entries()) {
      const started = performance.now()
      await run()
      times[side]?.push(performance.now() - started)
    }
  }
  const [own = 0, bare = 0] = times.map((all) => all.sort((a, b) => a - b)[rounds / 2])
  return { ours: own, yardstick: bare, unit: 'ms' }
}

export default (async () => {
  const github = new GitHubStandIn()
  const accessToken = github.addToken('ghp_bench', 'ada')
  await using hosts = await startHosts([github])
  // Hides the global `fetch` in this function, so the plain requests below also go through these
  // hosts.
  const { fetch } = hosts.http
  const api = createGitHubApi(hosts.context, createGitHubInstallations())
  const call = { integration: undefined, session: toTokenWithInfo('github', { id: 'first', accessToken }) }

  const seed = {
    body: 'What happened, and what should have. '.repeat(20),
    assignees: ['grace'],
    labels: ['bug', 'web'],
  }
  const items = Array.from({ length: 100 }, () => ({
    owner: 'acme',
    repo: 'app',
    number: github.addIssue('acme/app', seed).number,
  }))
  const readBatch = () => api.getIssuesBatch(call, items, { includeBody: true })
  // The stand-in works the answer out once, or both sides would mostly measure that.
  let body: string | undefined
  // The first POST stores its answer as text and later ones get the same text, whatever they ask.
  // That works because each POST in this bench is the same batch.
  hosts.intercept(
    ({ method }) => method === 'POST',
    async (_, usual) => ({
      headers: { 'content-type': 'application/json' },
      body: (body ??= JSON.stringify((await usual()).json)),
    }),
  )
  // Has to run before the next line, which copies the body of the first recorded request.
  await readBatch()
  const request = { method: 'POST', body: String(hosts.requests[0]?.body) }
  const batch = await compare(readBatch, async () =>
    JSON.parse(await (await fetch(`${github.apiUrl}/graphql`, request)).text()),
  )

  // Repeats the line until the buffer is full, so the last one may be cut off.
  const log = Buffer.alloc(logBytes, '2030-01-01T00:00:00.0000000Z One more line of what the job printed\n')
  const { databaseId } = github.addCheck(github.addPullRequest('acme/app'), { log })
  const job = { owner: 'acme', repo: 'app', ref: { kind: 'actions-job', jobId: String(databaseId) } } as const
  // An open range runs from its offset to the end, which here leaves exactly `tailBytes` bytes.
  const range = { headers: { Range: `bytes=${logBytes - tailBytes}-` } }
  const tail = await compare(
    () => api.getCheckRunLogs(call, [job], 100),
    async () => (await fetch(`https://logs.github.com/${databaseId}`, range)).text(),
  )

  return [
    { what: '100 issues in one batch, against fetching and parsing the same answer', ...batch, wanted: { atMost: 2 } },
    {
      what: 'the tail of a 200 MB job log, against one ranged fetch of the same bytes',
      ...tail,
      wanted: { atMost: 4 },
    },
  ]
}) satisfies Bench
