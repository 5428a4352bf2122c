/*
 * Times how long a change of one session takes to show in the top bar, with 2,000 tasks and with
 * 20. Each size has its own back end, server and page, all open in one browser for the whole run.
 * A round changes a session directly in the back end, and an observer in the page reports the
 * bar's text after each drawn frame. The round ends when that text shows the expected number.
 */
import { chromium, type Browser } from 'playwright-core'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import { issueRemoteSessionToken } from '#backend/server/http/remote-session-token.ts'
import { startBackendServer } from '#backend/server/http/http-server.ts'
import { pagesFolder } from '#server/built-files.ts'
import { prepareDist } from '../../scripts/build/prepare.ts'
import { browserOptions } from '../kit/browser.ts'
import { createRepository } from '../kit/repositories.ts'
import type { Bench } from './bench.ts'
import { inTurns, openProfile } from './many-tasks.ts'
import { untilQuiet } from './quiet-page.ts'

const rounds = 60
const sessionOf = (at: number) => `session-${at}`

/** However many tasks there are, the top bar tells at once that one of them waits. */
const bench: Bench = async () => {
  await prepareDist()
  using repository = await createRepository()
  await using many = openProfile(2000, repository.path)
  await using few = openProfile(20, repository.path)
  const browser = await chromium.launch(browserOptions())
  // Both bars are open and quiet before the first round, so that loading a page is not part of any
  // time.
  const pages = [await openTopBar(browser, many.root, 2000), await openTopBar(browser, few.root, 20)] as const
  try {
    const change = await inTurns(rounds, {
      ours: (round) => pages[0].change(round),
      yardstick: (round) => pages[1].change(round),
    })
    return [
      {
        what: "a session's change to the top bar's pixels, 2,000 tasks against 20",
        ...change,
        unit: 'ms',
        wanted: { atMost: 2 },
      },
    ]
  } finally {
    await browser.close()
    for (const page of pages) await page.close()
  }
}

export default bench

/**
 * Opens the top bar over many tasks, each with a session. One of them stays unread, so that the bar always says
 * something.
 */
async function openTopBar(browser: Browser, root: BackendRoot, taskCount: number) {
  const at = new Date().toISOString()
  root.db.transaction(() => {
    // The numbers start at 0, so both sizes have session 0, which stays unread, and session 7,
    // which the rounds change.
    for (let task = 0; task < taskCount; task++) {
      const session = { id: sessionOf(task), adapterId: 'agent', taskId: `task-${task}`, label: `Session ${task}` }
      root.db.saveSessionMetadata({ ...session, createdAt: at, lastActiveAt: at })
    }
  })
  // Must come before the page is opened, because the wait for the unread chip below depends on it.
  root.agent.markSessionUnread(sessionOf(0))
  const server = await startBackendServer({ root, pagesFolder, port: 0, version: {} })
  const page = await browser.newPage()
  // The page gets one function for its whole life, and that looks up `painted` at each call. A
  // round can therefore put in its own without touching the page.
  let painted = (_text: string) => {}
  await page.exposeFunction('notePaint', (text: string) => painted(text))
  const { token } = issueRemoteSessionToken(root.db, { role: 'owner' })
  await page.goto(`http://127.0.0.1:${server.port}/?token=${token}`)
  await page.waitForSelector('[data-chip=unread]')
  await untilQuiet(page)
  await page.evaluate(() => {
    const { notePaint } = window as unknown as { notePaint: (text: string) => void }
    const bar = document.querySelector('[data-slot=command-center]')!
    // The timeout runs after the frame is drawn, and the text is read then, so what is reported
    // has been on screen.
    const afterFrame = () => requestAnimationFrame(() => setTimeout(() => notePaint(bar.textContent)))
    new MutationObserver(afterFrame).observe(bar, { subtree: true, characterData: true, childList: true })
  })
  return {
    // Even rounds mark session 7 unread and the bar goes from 1 to 2, odd rounds mark it read and
    // the bar goes back to 1. The rounds have to alternate from an even one: a repeated state
    // would change nothing in the bar, and the promise would stay open.
    async change(round: number) {
      // The promise and its callback are in place before the session changes, so that even an
      // immediate paint is heard.
      const { promise, resolve } = Promise.withResolvers<void>()
      const isUnread = round % 2 === 0
      // One change may be painted in several steps. A late one must not pass for the next change, which it would swallow.
      painted = (text) => text.includes(isUnread ? '2 unread' : '1 unread') && resolve()
      if (isUnread) root.agent.markSessionUnread(sessionOf(7))
      else root.agent.markSessionRead(sessionOf(7))
      await promise
    },
    close: () => server.close(),
  }
}
