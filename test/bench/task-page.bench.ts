import { chromium, type Browser } from 'playwright-core'
import { prepareDist } from '../../scripts/build/prepare.ts'
import { browserOptions } from '../kit/browser.ts'
import { waitUntil } from '../kit/processes.ts'
import type { Bench } from './bench.ts'
import { inTurns } from './many-tasks.ts'
import { openWindow } from './served-window.ts'

const openings = 20
const typingRounds = 12
const keysPerRound = 25
const others = 20

/** What a task holds, and what happens in it beside the conversation on screen, must not slow its page. */
const bench: Bench = async () => {
  await prepareDist()
  const browser = await chromium.launch(browserOptions())
  // Frames come as fast as they are drawn, not as the screen shows them.
  const args = ['--disable-frame-rate-limit', '--disable-gpu-vsync']
  const fastBrowser = await chromium.launch(browserOptions(args))
  try {
    const opening = await timeOpening(browser)
    const typing = await timeTyping(fastBrowser)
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
    ]
  } finally {
    await Promise.all([browser.close(), fastBrowser.close()])
  }
}

export default bench

async function timeOpening(browser: Browser) {
  await using window = await openWindow(browser)
  const { db, requests, page, launch, repoId } = window
  const [full, small] = [await launch('Full'), await launch('Small')]
  const { id: taskId, worktreeId, worktreePath } = full
  // The session that runs stays the one that the page begins with.
  const at = new Date(0).toISOString()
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
  await page.reload()

  const open = async (task: typeof full) => {
    await page.evaluate(() => {
      location.hash = '#/dashboard'
    })
    await page.locator('[data-tab-content]').first().waitFor({ state: 'detached' })
    return page.evaluate(
      ([id, reply]) =>
        new Promise<number>((resolve) => {
          const started = performance.now()
          location.hash = `#/task-detail/${id}`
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
    await page.locator('#task-detail-rail').getByText(`Say ${reply}`, { exact: true }).click()
    await page.locator('[data-tab-content]').getByText(reply, { exact: true }).waitFor()
    const running = async () => (await requests.agent.listSessions()).filter(({ state }) => state === 'running').length
    const wanted = prompt.startsWith('write') ? others : 0
    await waitUntil(async () => (await running()) === wanted, { what: 'the other sessions', timeoutMs: 120_000 })
  }
  await start(busy, 'write 100000 lines')
  await start(calm, 'say Done')
  const type = async ({ page }: typeof busy) => {
    await page.bringToFront()
    await page.evaluate(async (keys) => {
      const field = document.querySelector<HTMLElement>('[data-tab-content] :is(textarea, [role="textbox"])')!
      field.focus()
      document.execCommand('selectAll')
      for (let key = 0; key < keys; key++) {
        document.execCommand('insertText', false, 'a')
        await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
      }
    }, keysPerRound)
  }
  const { ours, yardstick } = await inTurns(typingRounds, { ours: () => type(busy), yardstick: () => type(calm) })
  return { ours: ours / keysPerRound, yardstick: yardstick / keysPerRound }
}
