/*
 * Three measurements of a page in Chromium, each giving a time of its own and a yardstick to hold
 * it against. They run one after another, so that none takes processor time from the next. Opening
 * and switching share an ordinary browser, while typing has one whose frames are not held back.
 * Each measurement opens its own windows and lets go of them when it returns, and both browsers
 * are closed at the end, also after a failure.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { chromium, type Browser, type Page } from 'playwright-core'
import { prepareDist } from '../../scripts/build/prepare.ts'
import { promptOf } from '../kit/agent/script.ts'
import { browserOptions } from '../kit/browser.ts'
import { waitUntil } from '../kit/processes.ts'
import type { Bench } from './bench.ts'
import { inTurns } from './many-tasks.ts'
import { openWindow } from './served-window.ts'
import { median } from './watched-browser.ts'

const openings = 20
const typingRounds = 12
/**
 * A round is timed as a whole and divided by this number afterwards, so a round of 250 ms counts
 * as 10 ms a frame.
 */
const keysPerRound = 25
const others = 20
const turns = 12
/**
 * Rounds 0 to 3 are not counted, so 16 switches leave 12 values for the median.
 */
const switches = 16
/** After this time nothing of a change is left to do. */
const restMs = 700

/** What a task holds, and what happens in it beside the conversation on screen, must not slow its page. */
const bench: Bench = async () => {
  await prepareDist()
  const browser = await chromium.launch(browserOptions())
  // Frames come as fast as they are drawn, not as the screen shows them.
  const args = ['--disable-frame-rate-limit', '--disable-gpu-vsync']
  // The flags hold for a whole browser process, so typing cannot share the browser of the other
  // two measurements.
  const fastBrowser = await chromium.launch(browserOptions(args))
  try {
    const opening = await timeOpening(browser)
    const typing = await timeTyping(fastBrowser)
    const switching = await measureSwitching(browser)
    return [
      {
        what: 'opening a task of 50 sessions, 20 terminals and 300 resources, against a task of one session',
        ...opening,
        unit: 'ms',
        wanted: { atMost: 2 },
      },
      {
        what: `a frame while typing, with ${others} other sessions of the task streaming, against none`,
        ...typing,
        unit: 'ms',
        wanted: { atMost: 1.3 },
      },
      {
        what: `processor time of going back and forth between two tasks, each with a chat of ${turns} turns, against the same elements in an empty page`,
        ...switching,
        unit: 'ms',
        wanted: { atMost: 2 },
      },
    ]
  } finally {
    await Promise.all([browser.close(), fastBrowser.close()])
  }
}

export default bench

/**
 * Fills one of two tasks with stored sessions, links and terminals, leaves the other as it was
 * launched, and opens them in turns in the same page.
 */
async function timeOpening(browser: Browser) {
  await using window = await openWindow(browser)
  const { db, requests, page, launch, repoId } = window
  const [full, small] = [await launch('Full'), await launch('Small')]
  const { id: taskId, worktreeId, worktreePath } = full
  // The session that runs stays the one that the page begins with.
  const at = new Date(0).toISOString()
  // The loop starts at 1 because the launch has brought the first session: 49 stored ones and that
  // one make 50. The rows go straight into the database, in one transaction.
  db.transaction(() => {
    for (let session = 1; session < 50; session++) {
      const id = `stored-${session}`
      const place = { taskId, repoId, worktreeId, worktreePath }
      db.saveSessionMetadata({
        id,
        adapterId: 'custom:a',
        label: `Stored ${session}`,
        createdAt: at,
        lastActiveAt: at,
        ...place,
      })
    }
    for (let link = 0; link < 300; link++) db.attachTaskLink(taskId, { url: `https://example.com/${link}` })
  })
  await Promise.all(Array.from({ length: 20 }, () => requests.terminal.start({ taskId, worktreeId, repoId })))
  // The sessions and links were written past the page, so it loads afresh before anything is
  // timed.
  await page.reload()

  const open = async (task: typeof full) => {
    // Each opening starts from the dashboard. Without waiting until the old content is gone, the
    // search below could begin while the task opened before is still in the document.
    await page.evaluate(() => {
      location.hash = '#/dashboard'
    })
    await page.locator('[data-tab-content]').first().waitFor({ state: 'detached' })
    // The clock runs inside the page, so the messages between this process and the browser are not
    // part of the time.
    return page.evaluate(
      ([id, reply]) =>
        new Promise<number>((resolve) => {
          const started = performance.now()
          location.hash = `#/task-detail/${id}`
          // Looks once at once and then in every frame. As long as there is no tab content,
          // `isThere` is undefined and the search goes on. Both the reply and the rail must be
          // there, and the timeout lets the frame in which they were found be drawn before the
          // clock stops.
          const look = () => {
            const isThere = document.querySelector('[data-tab-content]')?.textContent.includes(reply)
            if (isThere && document.querySelector('#task-detail-rail'))
              setTimeout(() => resolve(performance.now() - started))
            else requestAnimationFrame(look)
          }
          look()
        }),
      [task.id, task.reply] as const,
    )
  }
  return await inTurns(openings, { ours: () => open(full), yardstick: () => open(small) })
}

/**
 * Both windows hold a task with one launched session and 20 others. In the busy one the others
 * stream, in the calm one they have ended, so what differs is the streaming and not the number of
 * sessions. The streams also run while the calm page is typed into, which puts the same load on
 * the machine for both.
 */
async function timeTyping(browser: Browser) {
  await using busy = await openWindow(browser)
  await using calm = await openWindow(browser)
  const start = async ({ launch, requests, page, repoId }: typeof busy, prompt: string) => {
    const { id: taskId, worktreeId, worktreePath, reply } = await launch('Typed')
    const place = { taskId, repoId, worktreeId, worktreePath }
    const session = { adapterId: 'custom:a', initialPrompt: prompt, ...place }
    await Promise.all(Array.from({ length: others }, () => requests.agent.startSession(session)))
    await page.evaluate((id) => {
      location.hash = `#/task-detail/${id}`
    }, taskId)
    // Brings the launched session on screen, so that its field takes the keys and the streaming
    // sessions stay beside it.
    await page.locator('#task-detail-rail').getByText(`Say ${reply}`, { exact: true }).click()
    await page.locator('[data-tab-content]').getByText(reply, { exact: true }).waitFor()
    // Counts the running sessions of all tasks in this window, the launched one too. While that
    // one still runs beside the 20 others the count is 21, so waiting for exactly 20 also waits
    // for its end.
    const running = async () => (await requests.agent.listSessions()).filter(({ state }) => state === 'running').length
    // Goes by the first word of the prompt: `write 100000 lines` keeps the others running, so 20
    // are awaited, while after `say Done` none may be left. Another wording of the busy prompt has
    // to keep that beginning.
    const wanted = prompt.startsWith('write') ? others : 0
    await waitUntil(async () => (await running()) === wanted, { what: 'the other sessions', timeoutMs: 120_000 })
  }
  await start(busy, 'write 100000 lines')
  await start(calm, 'say Done')
  const type = async ({ page }: typeof busy) => {
    // A page in the background may get no animation frames, and the typing below waits for one
    // after each key.
    await page.bringToFront()
    await page.evaluate(async (keys) => {
      const field = document.querySelector<HTMLElement>('[data-tab-content] :is(textarea, [role="textbox"])')!
      field.focus()
      // The first letter replaces what the round before has typed, so the field holds at most 25
      // letters however many rounds there are.
      document.execCommand('selectAll')
      for (let key = 0; key < keys; key++) {
        document.execCommand('insertText', false, 'a')
        // Waits until the frame with this letter is drawn before the next letter comes. Without
        // it, several letters could share a frame and the division by keys would no longer give
        // the time of one.
        await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
      }
    }, keysPerRound)
  }
  const { ours, yardstick } = await inTurns(typingRounds, { ours: () => type(busy), yardstick: () => type(calm) })
  return { ours: ours / keysPerRound, yardstick: yardstick / keysPerRound }
}

/**
 * Builds two long chats, measures the work of going from one to the other, and then copies the
 * elements on screen into an empty page to measure what the browser alone needs for them.
 */
async function measureSwitching(browser: Browser) {
  await using window = await openWindow(browser)
  const { page, launch, requests } = window
  const tasks = [await launch('One'), await launch('Two')]
  for (const { id: taskId, reply } of tasks) {
    const { id } = (await requests.agent.listSessions()).find((session) => session.taskId === taskId)!
    // A session that is not in the list does not count as resting, so the wait goes on until it is
    // there and has stopped running.
    const isResting = async () =>
      (await requests.agent.listSessions()).some((session) => session.id === id && session.state !== 'running')
    for (let turn = 0; turn < turns; turn++) {
      // Bold text, inline code, a code block and a list, followed by a tool call, so that a turn
      // has several kinds of elements to draw. The turn's number keeps the texts apart.
      const words = `**Look** at \`cart.ts\`, turn ${turn}.\n\n\`\`\`ts\nconst turn = ${turn}\n\`\`\`\n\n- one\n- two`
      const prompt = promptOf({ do: 'say', text: words }, { do: 'tool', call: { title: 'Read' } })
      await requests.agent.sendPrompt(id, prompt, [], crypto.randomUUID())
      await waitUntil(isResting, { what: 'the end of the turn', timeoutMs: 60_000 })
    }
    // The closing words carry the reply of their own task. The check after each switch looks for
    // them to tell the two chats apart.
    await requests.agent.sendPrompt(id, `say Last ${reply}`, [], crypto.randomUUID())
    await waitUntil(isResting, { what: 'the end of the last turn', timeoutMs: 60_000 })
  }
  // Even rounds show the first task and odd rounds the second, so each round after the first is a
  // real change.
  const show = (at: number) =>
    page.evaluate(
      (taskId) => {
        location.hash = `#/task-detail/${taskId}`
      },
      tasks[at % 2]!.id,
    )
  const ours = await measureWork(page, show, async (at) => {
    // `isVisible` throws when a locator matches several elements, so one is chosen. A switch that
    // is not finished after the rest would give too small a number, and therefore ends the
    // measurement.
    const last = page.getByText(`Last ${tasks[at % 2]!.reply}`, { exact: true }).last()
    if (!(await last.isVisible())) throw new Error('The task was not shown by then.')
  })

  // The elements of the task that is seen.
  await page.evaluate(() => document.querySelectorAll('[data-resting]').forEach((view) => view.remove()))
  // Everything is turned into plain text and attributes, because the result has to travel from one
  // page through this process into another.
  const look = await page.evaluate(() => ({
    styles: [...document.styleSheets].flatMap(({ cssRules }) => [...cssRules].map(({ cssText }) => cssText)).join('\n'),
    root: Object.fromEntries([...document.documentElement.attributes].map(({ name, value }) => [name, value])),
    elements: document.body.innerHTML,
  }))
  // The same size as the measured page, since the layout of the same elements depends on it.
  const empty = await browser.newPage({ viewport: page.viewportSize(), reducedMotion: 'reduce' })
  // Styles and root attributes are put in once, before the measuring. A round then costs what the
  // elements themselves need.
  await empty.evaluate(({ styles, root }) => {
    for (const [name, value] of Object.entries(root)) document.documentElement.setAttribute(name, value)
    document.head.append(Object.assign(document.createElement('style'), { textContent: styles }))
  }, look)
  // Setting the same markup again still throws away the old nodes and builds new ones, so every
  // round does the full work.
  const yardstick = await measureWork(empty, () =>
    empty.evaluate((elements) => {
      document.body.innerHTML = elements
    }, look.elements),
  )
  return { ours, yardstick }
}

/** What the page's thread has worked for each change until it was at rest again, in milliseconds. */
async function measureWork(
  page: Page,
  change: (round: number) => Promise<unknown>,
  check: (round: number) => Promise<void> = async () => {},
): Promise<number> {
  const devTools = await page.context().newCDPSession(page)
  // Else the time counts in which the machine did something else.
  await devTools.send('Performance.enable', { timeDomain: 'threadTicks' })
  // `TaskDuration` is a running total in seconds. A round is therefore the difference of two
  // readings: 1.20 s before and 1.26 s after make 60 ms.
  const readMs = async () => {
    const { metrics } = await devTools.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000
  }
  const works: number[] = []
  for (let round = 0; round < switches; round++) {
    const before = await readMs()
    await change(round)
    // The wait is long enough for late work to be counted. It adds nothing by itself, because the
    // total grows with the thread's work and not with the clock on the wall.
    await sleep(restMs)
    // The first ones load what they need.
    if (round > 3) works.push((await readMs()) - before)
    // Not before: to look for something is work for the page, too.
    await check(round)
  }
  return median(works)
}
