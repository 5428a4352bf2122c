/*
 * Measures the dashboard's list with 2,000 tasks in four ways: grouping its rows in memory,
 * scrolling it, dragging a card over it, and following a session's change until it is painted. Two
 * servers run side by side, one with 2,000 tasks and one with 50, and each has its own page in the
 * same browser. The yardsticks are a sort by name, a plain list and the small dashboard.
 * `openList` prepares a server with its page and returns a `change` that settles once the page
 * reports the new state as painted.
 */
import { chromium, type Browser, type Page } from 'playwright-core'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import { startBackendServer } from '#backend/server/http/http-server.ts'
import { issueRemoteSessionToken } from '#backend/server/http/remote-session-token.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { groupTaskRows } from '#ui/dashboard/model/grouping/task-sections.ts'
import { applyDashboardFilters } from '#ui/dashboard/model/search/task-filters.ts'
import { taskRowComparator } from '#ui/tasks/rows/task-order.ts'
import { createTaskRowWriter } from '#ui/tasks/rows/task-rows.ts'
import { pagesFolder } from '#server/built-files.ts'
import { prepareDist } from '../../scripts/build/prepare.ts'
import { browserOptions } from '../kit/browser.ts'
import { createRepository } from '../kit/repositories.ts'
import { pageClient } from '../kit/requests.ts'
import { openServedPage } from '../kit/served-page.ts'
import type { Bench } from './bench.ts'
import { inTurns, openProfile } from './many-tasks.ts'
import { untilQuiet } from './quiet-page.ts'

const rounds = 40
const framesPerRound = 60
const pixelsPerFrame = 90
const sessionCount = 200
/** The filters of the tabs beside the one that is shown. Each counts its tasks with every change. */
const tabFilters = [
  ['!progress:done'],
  ['progress:exploration', 'progress:development'],
  ['activity:unread', 'activity:waiting'],
  ['activity:working'],
  ['agent:agent', '!starred:starred'],
  ['linked:linked'],
  ['branch^:a-1'],
  ['session:has', '!terminal:live'],
]
const sessionOf = (task: number) => `session-${task}`

/** However many tasks there are, the dashboard's list moves and follows as if there were few. */
const bench: Bench = async () => {
  await prepareDist()
  using repository = await createRepository()
  await using many = openProfile(2000, repository.path)
  await using few = openProfile(50, repository.path)
  // Frames come as fast as they are drawn, not as the screen shows them.
  const args = ['--disable-frame-rate-limit', '--disable-gpu-vsync']
  const browser = await chromium.launch(browserOptions(args))
  // The large list comes first and the small one second, and the rows below pick them by that
  // position.
  const lists = [await openList(browser, many.root, 2000), await openList(browser, few.root, 50)] as const
  try {
    const plainPage = await browser.newPage()
    using served = await openServedPage(plainPage, lists[0], 'plain-list')
    await served.open({})
    await plainPage.waitForSelector('[data-scroller]')
    await untilQuiet(lists[0].page)
    return [
      {
        what: 'filtering, grouping and sorting 2,000 tasks, against sorting them by name',
        ...(await timeGrouping(await lists[0].app.listTasks())),
        unit: 'ms',
        wanted: { atMost: 5 },
      },
      {
        what: 'a frame while scrolling 2,000 tasks, against lines of plain text',
        ...(await inTurns(rounds, {
          ours: () => scroll(lists[0].page),
          yardstick: () => scroll(plainPage),
        })),
        unit: 'ms',
        wanted: { atMost: 2 },
      },
      {
        what: 'a frame while a card is dragged over 2,000 tasks, against scrolling lines of plain text',
        ...(await inTurns(rounds, {
          ours: () => drag(lists[0].page),
          yardstick: () => scroll(plainPage),
        })),
        unit: 'ms',
        wanted: { atMost: 2 },
      },
      {
        what: "a session's change to its row's pixels, 2,000 tasks against 50",
        ...(await inTurns(rounds, {
          ours: (round) => lists[0].change(round),
          yardstick: (round) => lists[1].change(round),
        })),
        unit: 'ms',
        wanted: { atMost: 3 },
      },
    ]
  } finally {
    // The browser goes first, so that no page is still connected when its server closes. This also
    // runs when a measurement throws.
    await browser.close()
    for (const list of lists) await list.close()
  }
}

export default bench

/**
 * Builds the rows once, outside the timed functions, so only filtering, grouping and sorting are
 * measured on one side and a sort on the other.
 */
function timeGrouping(tasks: readonly TaskSummary[]) {
  const now = Date.now()
  // An empty map of `never` fits wherever a map is wanted, so this one stands for all the
  // relations that the tasks don't have here.
  const none = new Map<never, never>()
  const rows = createTaskRowWriter()({
    tasks,
    sessionsByTaskId: none,
    inputs: {
      correlations: none,
      taskIssueCorrelations: none,
      taskPrCorrelations: none,
      taskPrLinkCheckouts: none,
      worktreeGit: none,
      issuesResolvingByTaskId: new Set(),
      prsResolvingByTaskId: new Set(),
    },
    stages: [],
    repoNames: none,
    context: { blockedTerminalTaskIds: new Set() },
    now,
  })
  const context = {
    groupNames: none,
    repoNames: none,
    repoAliases: none,
    liveTerminalTaskIds: new Set<string>(),
    blockedTerminalTaskIds: new Set<string>(),
  }
  return inTurns(rounds, {
    async ours() {
      // The rows pass through the text search and a filter first, and only what is found gets
      // grouped and sorted.
      const found = applyDashboardFilters(rows, { search: { q: 'task', filters: ['!progress:done'] }, context })
      return groupTaskRows(found, 'inbox', 'updated', taskRowComparator('updated'))
    },
    // `toSorted` returns a new array, so the next round finds the rows in the same order as this
    // one.
    yardstick: async () => rows.toSorted((one, other) => one.title.localeCompare(other.title)),
  })
}

/** Scrolls down the list, a step with each frame, and back to the top. */
const scroll = (page: Page) =>
  page.evaluate(
    async ([frames, step]) => {
      // The selector fits both kinds of page: the plain list marks its scroller, while the
      // dashboard's list is known by its numbered children. The element found need not scroll
      // itself, so the loop climbs to the nearest ancestor that does.
      const list = document.querySelector('[data-scroller], ul:has(> [data-index])')!
      let scroller = list
      while (getComputedStyle(scroller).overflowY !== 'auto') scroller = scroller.parentElement!
      for (let frame = 0; frame < frames; frame++) {
        // Goes 60 times 90 pixels, 5,400 in all, on either page, so the times of both sides stand
        // for the same number of frames.
        scroller.scrollTop += step
        // Waits for the next frame. Without it all the steps would fall into one frame and only
        // the last position would be drawn.
        await new Promise(requestAnimationFrame)
      }
      // The next round has to start from the top again, or it would soon run into the end of the
      // list.
      scroller.scrollTop = 0
    },
    [framesPerRound, pixelsPerFrame] as const,
  )

/** Scrolls with a card in the hand, which moves with each frame. It is put back at the end. */
const drag = (page: Page) =>
  page.evaluate(
    async ([frames, step]) => {
      const card = document.querySelector('[data-stage-card]')!
      let scroller = card
      while (getComputedStyle(scroller).overflowY !== 'auto') scroller = scroller.parentElement!
      // The card's place is read before anything scrolls, as the pointer has to go down on the
      // card itself.
      const { left, top } = card.getBoundingClientRect()
      // Events made by a script don't bubble unless told to, and listeners above the card should
      // hear these too.
      const send = (type: string, clientY: number, buttons: number) => {
        const pointer = { pointerId: 1, pointerType: 'mouse', isPrimary: true, bubbles: true }
        card.dispatchEvent(new PointerEvent(type, { ...pointer, clientX: left + 90, clientY, buttons }))
      }
      send('pointerdown', top + 10, 1)
      for (let frame = 0; frame < frames; frame++) {
        scroller.scrollTop += step
        // The pointer moves one pixel with each frame, from 300 to 359, so that no move repeats
        // the position before it. `buttons: 1` says that the main button is still held.
        window.dispatchEvent(
          new PointerEvent('pointermove', { pointerId: 1, clientX: left + 90, clientY: 300 + frame, buttons: 1 }),
        )
        await new Promise(requestAnimationFrame)
      }
      // If the drag never began, the loop would have measured mere scrolling, so the bar that
      // shows during a drag must be there.
      if (!document.querySelector('[data-drop-bar]')) throw new Error('No card was dragged.')
      // Escape has to come before the pointer is released. The other way round, the release could
      // drop the card and change the tasks for the rounds that follow.
      window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
      window.dispatchEvent(new PointerEvent('pointerup', { pointerId: 1 }))
      scroller.scrollTop = 0
    },
    [framesPerRound, pixelsPerFrame] as const,
  )

/** The first tasks have a session. One task's changes from read to unread and back, which moves its row. */
async function openList(browser: Browser, root: BackendRoot, taskCount: number) {
  const at = new Date().toISOString()
  root.db.transaction(() => {
    // The large list gets 200 sessions and the small one 50, so task 7, which `change` works on,
    // has a session in both.
    for (let task = 0; task < Math.min(taskCount, sessionCount); task++) {
      const session = { id: sessionOf(task), adapterId: 'agent', taskId: `task-${task}`, label: `Session ${task}` }
      root.db.saveSessionMetadata({ ...session, createdAt: at, lastActiveAt: at })
    }
  })
  // Port 0 lets the system choose a free port, so both servers can run at once. The address is
  // built from the port it chose.
  const server = await startBackendServer({ root, pagesFolder, port: 0, version: {} })
  const origin = `http://127.0.0.1:${server.port}`
  const page = await browser.newPage()
  // The page's function is registered once, but each change needs its own promise to settle. The
  // arrow function reads this variable at every call, so `change` can put a new callback here.
  let painted = () => {}
  await page.exposeFunction('notePaint', () => painted())
  const { token } = issueRemoteSessionToken(root.db, { role: 'owner' })
  await page.goto(`${origin}/?token=${token}`)
  await page.waitForSelector('[data-slot=top-bar]')
  await page.goto(`${origin}/#/dashboard`)
  await page.waitForSelector('[data-stage-card]')
  const { app } = pageClient(origin, token)
  // Each view becomes a tab named after its filters, and the last is `session:has !terminal:live`.
  // Waiting for a digit in that tab's name makes sure the counts are there before anything is
  // measured. The tab need only be attached, since it may be out of sight among so many.
  for (const filters of tabFilters) {
    await app.createDashboardView({ type: 'tasks', name: filters.join(' '), state: { filters } })
  }
  // The last one shows how many tasks it has.
  await page.getByRole('tab', { name: /^session:has.*\d/ }).waitFor({ state: 'attached' })
  // Watches the whole of `main`, because the row moves when its state changes and its old element
  // may be gone. Changes that leave task 7 as read or unread as it was are passed over, so each
  // flip is reported once.
  await page.evaluate(() => {
    const { notePaint } = window as unknown as { notePaint: () => void }
    const isUnread = () => document.querySelector('[data-stage-card="task-7"] [data-tone=unread]') !== null
    let wasUnread = isUnread()
    new MutationObserver(() => {
      if (isUnread() === wasUnread) return
      wasUnread = !wasUnread
      // A callback for an animation frame runs before that frame is painted. The timer started in
      // it runs after, so the note is sent when the new pixels are there.
      requestAnimationFrame(() => setTimeout(notePaint))
    }).observe(document.querySelector('main')!, { subtree: true, childList: true, attributes: true })
  })
  return {
    app,
    origin,
    page,
    // Even rounds mark the session unread and odd ones read, so calls with rising numbers from 0
    // flip the state each time. Two calls of the same kind in a row would change nothing on the
    // page, and the second would wait without end.
    async change(round: number) {
      const { promise, resolve } = Promise.withResolvers<void>()
      // The callback is in place before the session changes, so a quick paint can't be missed.
      painted = resolve
      if (round % 2 === 0) root.agent.markSessionUnread(sessionOf(7))
      else root.agent.markSessionRead(sessionOf(7))
      await promise
    },
    close: () => server.close(),
  }
}
