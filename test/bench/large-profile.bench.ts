/*
 * Takes three measurements on furnished profiles: processor time while nothing happens, the
 * slowest small request while agents write, and the page's memory after many tasks were opened.
 * They run one after another, each with a served profile of its own, so none disturbs the next.
 * The back end runs inside this process, which is why its processor time can be read from here and
 * its session records looked up directly.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { readProcessTableSync } from '#backend/foundation/processes/process-table.ts'
import { startBrowser, type TestBrowser } from '#test/kit/browser.ts'
import { addRepositories } from '#test/kit/lived-in/repositories.ts'
import { furnishProfile } from '#test/kit/lived-in/profile.ts'
import { serveProfile } from '#test/kit/lived-in/served-profile.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { prepareDist } from '../../scripts/build/prepare.ts'
import type { Bench, BenchRow } from './bench.ts'
import { processorMsOf } from './processor-time.ts'

const repositories = 50
const idleMs = 60_000
const writers = 30
const requests = 100
const openings = 200

/** What somebody notices who has worked with Orvane for a year. */
const bench: Bench = async () => {
  await prepareDist()
  await using browser = await startBrowser()
  return [await measureIdleness(browser), await timeRequests(), await measureMemory(browser)]
}

export default bench

async function measureIdleness(browser: TestBrowser): Promise<BenchRow> {
  await using served = await serveProfile(async (root) => {
    const made = new DisposableStack()
    await addRepositories(root, repositories, made)
    return made
  })
  // The signed-in page stays open through the wait, so the idle minute includes what a connected
  // page causes.
  await browser.signIn(served)
  // What a start sets off is over by then.
  await sleep(idleMs / 2)
  const before = processorMs()
  await sleep(idleMs)
  return {
    what: `processor time of the back end in an idle minute with ${repositories} repositories and 200 worktrees, against one core`,
    ours: processorMs() - before,
    yardstick: idleMs,
    unit: 'ms',
    wanted: { atMost: 0.005 },
  }
}

/**
 * The processor time of this process, of the programs that it has run to their end, and of its helpers, which run on.
 */
function processorMs(): number {
  // The usage comes in microseconds, hence the division by 1000. This branch counts this process
  // without its helpers.
  if (process.platform !== 'linux') return process.cpuUsage().user / 1000 + process.cpuUsage().system / 1000
  // The browser is a child of this process too, but no Node.js.
  const helpers = readProcessTableSync().filter(
    ({ ppid, args }) => ppid === process.pid && args.startsWith(process.execPath),
  )
  // Sums this process and its direct children that run the same Node executable. The figure is a
  // running total, so callers subtract two readings.
  return [process.pid, ...helpers.map(({ pid }) => pid)].reduce((sum, pid) => sum + processorMsOf(pid), 0)
}

async function timeRequests(): Promise<BenchRow> {
  await using served = await serveProfile((root) => furnishProfile(root, 'large'))
  const { root } = served
  // Sends the requests one at a time with 20 ms between them, so 100 of them cover at least two
  // seconds. It keeps the longest time, because a single stall is what a mean would hide.
  const slowest = async () => {
    let longest = 0
    for (let count = 0; count < requests; count++) {
      const started = performance.now()
      await served.requests.app.getHomeDirectory()
      longest = Math.max(longest, performance.now() - started)
      await sleep(20)
    }
    return longest
  }
  // The first pass warms up the connection and the code, and its result is dropped. The yardstick
  // has to be taken before the agents start.
  await slowest()
  const yardstick = await slowest()
  // Borrows agent, repository and worktree from a session that the profile already has, so the
  // profile must hold at least one.
  const [session] = await served.requests.agent.listSessions()
  const { adapterId, repoId, worktreeId, worktreePath } = session!
  const place = { adapterId, repoId, worktreeId, worktreePath, initialPrompt: 'write 100000 lines' }
  const started = await Promise.all(Array.from({ length: writers }, () => served.requests.agent.startSession(place)))
  const isWriting = ({ sessionId }: { sessionId: string }) =>
    root.agent.findSessionRecord(sessionId)?.state === 'running'
  // Measuring waits until all 30 sessions are running at the same moment, since a late starter
  // would lighten the load.
  await waitUntil(() => started.every(isWriting), { what: 'the agents to write', timeoutMs: 120_000 })
  await sleep(1000)
  return {
    what: `the slowest of ${requests} simple requests while ${writers} agents write, against the slowest with none`,
    ours: await slowest(),
    yardstick,
    unit: 'ms',
    wanted: { atMost: 5 },
  }
}

async function measureMemory(browser: TestBrowser): Promise<BenchRow> {
  await using served = await serveProfile((root) => furnishProfile(root, 'large'))
  const page = await browser.signIn(served)
  const devTools = await page.context().newCDPSession(page)
  const heldMegabytes = async () => {
    // Collecting garbage first leaves what is still reachable, so the reading shows what the page
    // holds on to and not what awaits collection.
    await devTools.send('HeapProfiler.collectGarbage')
    const { usedSize } = await devTools.send('Runtime.getHeapUsage')
    return usedSize / 1024 ** 2
  }
  // The loop opens a different task each time, so the profile has to supply at least 200 active
  // ones.
  const ids = (await served.requests.app.listTasks()).filter(({ status }) => status === 'active').map(({ id }) => id)
  let first = 0
  for (let opening = 0; opening < openings; opening++) {
    // At index 10, tasks 0 to 9 have been opened and left. What the page loads once and keeps is
    // therefore already in the baseline.
    if (opening === 10) first = await heldMegabytes()
    await page.evaluate((id) => {
      location.hash = `#/task-detail/${id}`
    }, ids[opening])
    await page.locator('#task-detail-rail').waitFor()
    await page.locator('[data-tab-content]').first().waitFor()
    // Changing the hash keeps the same document alive, so anything a closed task leaves behind
    // adds up. Waiting for the rail to detach makes sure the task was really left before the next
    // opens.
    await page.evaluate(() => {
      location.hash = '#/dashboard'
    })
    await page.locator('#task-detail-rail').waitFor({ state: 'detached' })
  }
  return {
    what: `the page's memory after opening and leaving ${openings} tasks, against the first 10`,
    ours: await heldMegabytes(),
    yardstick: first,
    unit: 'MB',
    wanted: { atMost: 1.3 },
  }
}
