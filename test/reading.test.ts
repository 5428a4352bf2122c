import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { Step } from './kit/agent/script.ts'
import { pagePatienceMs, startBrowser } from './kit/browser.ts'
import { temporaryFolder } from './kit/folders.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { addAgent, startTask } from './kit/start-screen.ts'

const sentence = 'The draft is stored on every key, and the older one comes back a moment later.'
const output = `${sentence} `.repeat(60)
const call = (id: string): Step => ({
  do: 'update',
  update: {
    sessionUpdate: 'tool_call',
    toolCallId: id,
    title: `Step ${id}`,
    kind: 'execute',
    status: 'completed',
    rawOutput: output,
  },
})
const say = (text: string): Step => ({ do: 'say', text, chunk: 100_000 })
const parts = 300

/** Several pages of history, and then an agent that writes on for as long as anybody reads. */
const steps: Step[] = [
  ...Array.from({ length: parts }, (_, part) => [
    say(`Part ${part}. ${part === 60 ? 'A zebra stands here.' : sentence}`),
    call(`${part}a`),
    call(`${part}b`),
  ]).flat(),
  say('From now on I write slowly.\n\n'),
  { do: 'say', text: 'One more line.\n\n'.repeat(20_000), everyMs: 30 },
]

interface Read {
  part: string
  top: number
}

/** The parts that the person sees from their beginning, and how far down each stands. */
const readParts = (page: Page): Promise<Read[]> =>
  page.evaluate(() => {
    const list = document.querySelector('[role="region"][aria-label="Conversation"]')
    const view = list?.getBoundingClientRect()
    const rows = [...(list?.querySelectorAll('[data-conversation-row]') ?? [])]
    const parts = rows.flatMap((row) => {
      const top = Math.round(row.getBoundingClientRect().top)
      const part = /^Part \d+\./.exec(row.textContent)?.[0]
      return part !== undefined && top >= view!.top && top < view!.bottom ? [{ part, top }] : []
    })
    return parts.toSorted((one, other) => one.top - other.top)
  })

/** The part stands where it stood, and stays there while the agent writes on. */
async function expectUnmoved(page: Page, { part, top }: Read): Promise<void> {
  const findTop = async () => (await readParts(page)).find((shown) => shown.part === part)?.top ?? `no ${part}`
  const isThere = async () => {
    const now = await findTop()
    return typeof now === 'number' && Math.abs(now - top) <= 2 ? 'there' : now
  }
  await expect.poll(isThere, { timeout: 20_000 }).toBe('there')
  // The agent writes on meanwhile, and what was loaded is measured.
  await page.evaluate(async () => {
    for (let frame = 0; frame < 40; frame++) await new Promise((resolve) => requestAnimationFrame(resolve))
  })
  expect(await isThere()).toBe('there')
}

const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name }).click()

/** Turns the wheel, and answers what is read once the view has come to rest. */
async function scroll(page: Page, list: Locator, deltaY: number): Promise<Read> {
  await list.hover()
  const hasEnded = list.evaluate((view) => {
    const top = view.scrollTop
    return new Promise<void>((resolve) => {
      view.addEventListener('scrollend', () => resolve(), { once: true })
      // At an end, the wheel moves nothing.
      setTimeout(() => view.scrollTop === top && resolve(), 500)
    })
  })
  await page.mouse.wheel(0, deltaY)
  await hasEnded
  const [read] = await readParts(page)
  if (!read) throw new Error('No part is in sight')
  return read
}

/** Goes to the list of tasks, and back again. */
async function leaveAndReturn(page: Page, list: Locator): Promise<void> {
  await page.getByRole('tab', { name: /^Tasks/ }).click()
  await list.waitFor({ state: 'detached' })
  await page.goBack()
  await list.waitFor()
}

test('what a person reads stays before their eyes while they leave, search, jump and page, and the agent writes on', async () => {
  using agent = scriptedAgent({ prompts: { Begin: steps } })
  using folder = temporaryFolder()
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await addAgent(page, { name: 'Writer', ...agent })
  await startTask(page, { folder: folder.path, prompt: 'Begin' })
  const list = page.getByRole('region', { name: 'Conversation' })
  await list.getByText('From now on I write slowly.').waitFor({ timeout: pagePatienceMs })
  // Only the latest messages are read then.
  await page.reload()
  await list.getByText('One more line.').last().waitFor()

  // The agent may have written more than many turns of the wheel by now.
  while ((await readParts(page)).length === 0) await scroll(page, list, -3000).catch(() => {})
  await scroll(page, list, -600)
  await list.getByRole('button', { name: 'Ran 2 commands' }).nth(2).click()
  const openSteps = list.getByRole('button', { expanded: true })
  await openSteps.first().waitFor()
  const [read] = (await readParts(page)) as [Read]
  await leaveAndReturn(page, list)
  await expectUnmoved(page, read)
  expect(await openSteps.count()).toBe(1)

  const field = page.getByRole('textbox', { name: 'Find in conversation' })
  await page.keyboard.press('ControlOrMeta+f')
  await field.fill('e')
  await page.getByText(/ of [\d,]+/).waitFor()
  await list.getByText(read.part).waitFor()
  await field.press('Escape')

  const first = await scroll(page, list, -100_000)
  await press(page, 'Show earlier messages')
  await expectUnmoved(page, first)

  await page.keyboard.press('ControlOrMeta+f')
  await field.fill('zebra')
  await press(page, '1 more earlier')
  await list.getByText('A zebra stands here').waitFor()
  await field.press('Escape')
  const older = await scroll(page, list, 200)
  await leaveAndReturn(page, list)
  await expectUnmoved(page, older)
  // Only the latest messages are read at first.
  await page.reload()
  await expectUnmoved(page, older)

  const banner = page.getByText('Viewing earlier messages')
  // The last of these pages joins the live conversation.
  while (await banner.isVisible()) {
    const last = await scroll(page, list, 100_000)
    await press(page, 'Show later messages')
    await expectUnmoved(page, last)
  }
  await press(page, 'Scroll to bottom')
  const written = list.getByText('One more line.').last()
  await expect.poll(() => written.evaluate((row) => row.getBoundingClientRect().bottom < innerHeight)).toBe(true)
}, 600_000)
