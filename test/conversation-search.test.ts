/*
 * Lets a scripted agent produce a conversation too long to load at once, then searches it from the
 * end. After a reload the early messages aren't on the page, so a match there has to be fetched
 * before it can be shown. shownMatch looks at the browser's highlight and not at the page's state,
 * and the last steps quote a word into the prompt.
 */
import { expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import type { Step } from './kit/agent/script.ts'
import { startBrowser } from './kit/browser.ts'
import { temporaryFolder } from './kit/folders.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { addAgent, startTask } from './kit/start-screen.ts'

const sentence = 'The draft is stored on every key, and the older one comes back a moment later. '
/**
 * The chunk size is far above the longest text said here, which has about 9,500 characters (79
 * times 120, plus a number).
 */
const say = (text: string): Step => ({ do: 'say', text, chunk: 100_000 })
const call = (id: string, output = 'Done'): Step => ({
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
/**
 * The needle is the 301st of 1,200 lines, so it lies deep inside the output of one call.
 */
const lines = Array.from({ length: 1200 }, (_, line) => (line === 300 ? 'the lost needle' : `line ${line}`)).join('\n')

/** More than a page loads at once, with something to find at its beginning. */
const steps = [
  say('A **white elephant** stands here.'),
  call('first'),
  call('second', 'There are odd colours in here'),
  say('And then?'),
  call('third', lines),
  ...Array.from({ length: 70 }, (_, index) => [say(`${index}: ${sentence.repeat(120)}`), call(`${index}`)]).flat(),
  say('That was all.'),
]

/** The text of the current match, once the person sees it. */
const shownMatch = (page: Page) =>
  page.evaluate(() => {
    // A highlight is a set of ranges, and the first is taken. If none is registered, the empty
    // list gives undefined and the result is null.
    const [match] = CSS.highlights.get('chat-search-active') ?? []
    if (!match) return null
    // A highlight may hold static ranges, which can't be measured. A live Range with the same ends
    // can.
    const range = new Range()
    range.setStart(match.startContainer, match.startOffset)
    range.setEnd(match.endContainer, match.endOffset)
    const { left, top, width, height } = range.getBoundingClientRect()
    // The topmost element at the middle of the match has to contain its text. A match that is
    // scrolled away or covered gives null, and the polls go on.
    const isSeen = document.elementFromPoint(left + width / 2, top + height / 2)?.contains(match.startContainer)
    return isSeen ? range.toString() : null
  })

test('a person finds a word anywhere in a long conversation, and quotes what stands there', async () => {
  using agent = scriptedAgent({ prompts: { Begin: steps } })
  using folder = temporaryFolder()
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await addAgent(page, { name: 'Talker', ...agent })
  await startTask(page, { folder: folder.path, prompt: 'Begin' })
  await page.getByText('Talker · Idle').waitFor()
  // Only the latest messages are read then.
  await page.reload()
  await page.getByText('That was all.').waitFor()

  await page.keyboard.press('ControlOrMeta+f')
  const field = page.getByRole('textbox', { name: 'Find in conversation' })
  await field.fill('white elephant')
  await page.getByText('No results').waitFor()
  // The first search of all has the back end index what was said.
  await page.getByRole('button', { name: '1 more earlier' }).click()
  await expect.poll(() => shownMatch(page)).toBe('white elephant')
  // Back at the end, the early match is out of the search again, so the second button has to bring
  // it back.
  await page.getByRole('button', { name: 'Jump to latest' }).click()
  await page.getByText('No results').waitFor()
  await page.getByRole('button', { name: 'Search earlier messages' }).click()
  await expect.poll(() => shownMatch(page)).toBe('white elephant')
  // The first two words stand in the output of tool calls, the third in the last long message.
  // There the text has a capital T, so the search must ignore case.
  for (const word of ['odd colours', 'lost needle', '69: the draft']) {
    await field.fill(word)
    await expect.poll(async () => (await shownMatch(page))?.toLowerCase()).toBe(word)
  }
  await field.press('Escape')
  await page.getByRole('button', { name: 'Scroll to bottom' }).click()
  // A double click near the left edge selects the first word, 'That'.
  await page.getByText('That was all.').dblclick({ position: { x: 8, y: 8 } })
  await page.getByRole('button', { name: 'Quote selection' }).click()
  await expect.poll(() => page.getByRole('textbox', { name: 'Prompt' }).innerText()).toMatch(/^That$/m)
}, 300_000)
