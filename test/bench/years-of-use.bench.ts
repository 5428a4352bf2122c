/*
 * Runs two servers side by side, one with 200 archived tasks and one with 20,000, and times the
 * same actions on both. openYears prepares a server, fills its data folder, signs in and returns
 * the actions, and compare runs one of them on both sides in turns and adds a row. The actions
 * share state within a server: archiving and deleting use up open tasks, and a prompt goes to the
 * session started last.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { readProcessTableSync } from '#backend/foundation/processes/process-table.ts'
import { startBrowser, type TestBrowser } from '../kit/browser.ts'
import { waitUntil } from '../kit/processes.ts'
import { pageClient } from '../kit/requests.ts'
import { startServer } from '../kit/server.ts'
import { prepareDist } from '../../scripts/build/prepare.ts'
import type { Bench, BenchRow } from './bench.ts'
import { finishTask } from './made-history.ts'
import { inTurns } from './many-tasks.ts'
import { processorMsOf } from './processor-time.ts'

const open = 100
const few = 200
const many = 20_000
const settlingMs = 20_000
const idleMs = 60_000

type Years = Awaited<ReturnType<typeof openYears>>

/** Whoever has archived thousands of tasks works as quickly as somebody who has just begun. */
const bench: Bench = async () => {
  await prepareDist()
  using finished = await finishTask()
  await using browser = await startBrowser()
  await using yardstick = await openYears(finished, browser, few)
  await using ours = await openYears(finished, browser, many)
  const rows: BenchRow[] = []
  const compare = async (what: string, rounds: number, run: (years: Years) => Promise<unknown>) => {
    const times = await inTurns(rounds, {
      ours: () => run(ours),
      yardstick: () => run(yardstick),
    })
    rows.push({ what: against(what), ...times, unit: 'ms', wanted: { atMost: 1.5 } })
  }

  await compare('the task list at its opening', 5, (years) => years.openList())
  await compare('archiving a task until its card is gone', 9, (years) => years.archive())
  await compare('deleting a task until its card is gone', 9, (years) => years.remove())
  // This has to come before the prompts, which need the session id that it leaves behind.
  await compare('a new session until it has answered', 5, (years) => years.startSession())
  await compare('a prompt until it is answered', 9, (years) => years.prompt())

  // What the sessions set off gets time to die down, so that it isn't counted as idle work.
  await sleep(settlingMs)
  const before = { ours: ours.processorMs(), yardstick: yardstick.processorMs() }
  await sleep(idleMs)
  // Processor time only adds up, so the idle minute is the difference of two readings: 1,200 ms
  // before and 1,500 ms after make 300.
  rows.push({
    what: against('processor time of the back end in an idle minute'),
    ours: ours.processorMs() - before.ours,
    yardstick: yardstick.processorMs() - before.yardstick,
    unit: 'ms',
    wanted: { atMost: 1.5 },
  })
  // Restarts come last, because the difference above holds only while the same processes live
  // through both readings.
  await compare('a start until it answers', 3, (years) => years.start())
  return rows
}

export default bench

const against = (what: string) => `${what}, with ${many} archived tasks against ${few}`

/** A server of its own for a profile with so many archived tasks, and a page of it. */
async function openYears(finished: Awaited<ReturnType<typeof finishTask>>, browser: TestBrowser, archived: number) {
  const { adapterId, repoId, repoPath } = finished
  // Until the move below, this stack owns the server, so a failure in any step of the setup still
  // disposes it. After the move, made is empty and the returned object carries the duty.
  await using made = new AsyncDisposableStack()
  const server = made.use(await startServer())
  // The data folder is filled while no server runs on it, and the restart then begins with the
  // finished data.
  await server.kill()
  const taskIds = finished.fillDataFolder(server.dataDir, { open, archived })
  await server.restart()
  const { origin, searchParams } = new URL(server.signInAddress)
  // The bootstrap value from the sign-in address is exchanged for a token, which both the client
  // and the page use.
  const body = JSON.stringify({ bootstrap: searchParams.get('bootstrap') })
  const answer = await fetch(`${origin}/api/auth/exchange`, { method: 'POST', body })
  const { token } = (await answer.json()) as { token: string }
  const client = pageClient(origin, token)
  const page = await (await browser.newContext({ reducedMotion: 'reduce' })).newPage()
  await page.goto(`${origin}/?token=${token}`)
  await page.locator('[data-stage-card]').first().waitFor({ timeout: 150_000 })
  // This task is taken off the list for the sessions, so archive and remove can't pick it.
  const taskId = taskIds.pop()!
  let sessionId = ''

  const untilAnswered = () =>
    waitUntil(
      async () => {
        const session = (await client.agent.listTaskSessions(taskId)).find(({ id }) => id === sessionId)
        return session?.state === 'unread'
      },
      { what: 'an answer of the agent' },
    )
  const untilGone = (id: string) => page.locator(`[data-stage-card="${id}"]`).waitFor({ state: 'detached' })
  const owned = made.move()
  return {
    async start() {
      await server.restart()
      await client.app.getRepos()
    },
    async openList() {
      // The dashboard's address may differ from the current one only behind the #, which a browser
      // follows without loading the page again. The blank page in between forces a full load.
      await page.goto('about:blank')
      await page.goto(`${server.origin}/#/dashboard`)
      await page.locator('[data-stage-card]').first().waitFor()
    },
    async archive() {
      const id = taskIds.pop()!
      // The request goes straight to the server, so the time includes how the open page hears of
      // it and drops the card.
      await client.app.archiveTask(id, { deleteWorktrees: false })
      await untilGone(id)
    },
    async remove() {
      const id = taskIds.pop()!
      await client.app.deleteTask(id, { deleteWorktrees: false })
      await untilGone(id)
    },
    async startSession() {
      const place = { adapterId, taskId, repoId, worktreePath: repoPath }
      ;({ sessionId } = await client.agent.startSession({ ...place, initialPrompt: 'say Hello.' }))
      await untilAnswered()
    },
    async prompt() {
      // The previous answer left the session unread, which is the state untilAnswered waits for.
      // Without this step the wait could end before the new answer.
      await client.agent.markSessionRead(sessionId)
      await client.agent.sendPrompt(sessionId, 'say It is done.')
      await untilAnswered()
    },
    /** The processor time of the back end and its helpers. */
    processorMs() {
      const table = readProcessTableSync()
      const own = [server.program.pid]
      // The loop also visits the ids it appends, so it reaches helpers of helpers: if 10 started
      // 11 and 11 started 12, own grows from [10] to [10, 11, 12].
      for (const pid of own) own.push(...table.filter(({ ppid }) => ppid === pid).map((entry) => entry.pid))
      return own.reduce((sum, pid) => sum + processorMsOf(pid), 0)
    },
    [Symbol.asyncDispose]: () => owned.disposeAsync(),
  }
}
