/*
 * Tests the conversation view in a real browser: searching in it, scrolling, loading history, and
 * moving between transcript and prompt. Each test builds a log of updates, opens it through
 * `openConversation` and then acts with keys and clicks as a person would. The numbered prompts
 * from `turns` serve as landmarks: the helpers read from the page which of them are in sight, and
 * so tell whether the reader was moved. Layout settles over several frames, so positions are
 * mostly polled, or read after a fixed number of frames.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { holdEarlyWords } from '#ui/session/composer/early-words.ts'
import { frames } from './rows/testing/test-page.tsx'
import { jumpRequests } from './stream/jump-requests.ts'
import { call, end, inside, news, numbered, prompt, say } from './stream/testing/test-updates.ts'
import { activeMatch, findField, isInSight, openConversation, painted, turns } from './testing/open-conversation.tsx'

async function find(query: string) {
  await userEvent.keyboard('{Control>}f{/Control}')
  await findField().fill(query)
}

const longOutput = Array.from({ length: 1200 }, (_, line) => `line ${line}${line === 300 ? ' the hidden needle' : ''}`)
const change = Array.from({ length: 400 }, (_, line) => `const value${line} = ${line === 390 ? 'haystackWord' : line}`)

// Each case hides its words differently. In the first, the bold mark splits the phrase into
// several text nodes, and the match has to run across them.
test.each([
  { name: 'in a reply far above', query: 'one of a kind', more: [prompt('Hi'), say('It is **one** of a kind.')] },
  {
    name: 'in a closed step of a folded row',
    query: 'odd colours',
    more: [
      call('one', { title: 'Look', status: 'completed' }),
      call('two', { title: 'Read', status: 'completed', rawOutput: 'There are odd colours in here' }),
    ],
  },
  {
    name: 'behind the cut of an output of 1,200 lines',
    query: 'hidden needle',
    more: [call('out', { title: 'Run', kind: 'execute', status: 'completed', rawOutput: longOutput.join('\n') })],
  },
  {
    name: 'behind the cut of a long change',
    query: 'haystackword',
    more: [
      call('edit', { title: 'Write values.ts', kind: 'edit', status: 'completed' }),
      news('edit', { content: [{ type: 'diff', path: '/x/values.ts', oldText: null, newText: change.join('\n') }] }),
    ],
  },
])('a word is found, painted and brought into sight $name', async ({ query, more }) => {
  // The thousand turns that follow put the hit far from the end, where the conversation opens.
  await openConversation([...more, end(), ...turns(1000)])
  await expect.element(page.getByText('999: why does')).toBeVisible()
  await find(query)
  await expect.element(page.getByText('1 of 1')).toBeVisible()
  await expect.poll(() => isInSight(activeMatch())).toBe(true)
  // Being in sight isn't enough: the active range must cover the words that were searched.
  expect(activeMatch()!.toString().toLowerCase()).toBe(query)
})

const press = (name: string | RegExp) => page.getByRole('button', { name }).click()
const list = () => page.getByRole('region', { name: 'Conversation' }).element() as HTMLElement
/**
 * The pixels left below the view. Scroll positions can be fractional, so the tests accept up to 2.
 */
const distanceToEnd = () => {
  const { scrollHeight, clientHeight, scrollTop } = list()
  return scrollHeight - clientHeight - scrollTop
}

test('a word in history that is not loaded is shown where it was said, and the latest messages follow again', async () => {
  const log = [...turns(100), prompt('Where is the zebra?'), say('There, by the tree.'), end(), ...turns(400)]
  // Row ids count from 1, so the index found in the log is raised by one.
  const rowId = log.findIndex((update) => update.type === 'user_prompt' && update.text.includes('zebra')) + 1
  // At least 400 updates follow the zebra, so a page of 300 rows doesn't reach it.
  const { receive, searchSessionTranscript } = await openConversation(log, { pageRows: 300 })
  const anchor = { kind: 'acp', logId: 'log', rowId, seq: rowId } as const
  // The backend's search knows of the one hit that the loaded rows lack; the button below offers
  // it as "1 more earlier".
  searchSessionTranscript.mockResolvedValue({ anchors: [anchor], truncated: false })

  await find('zebra')
  await expect.element(page.getByText('No results')).toBeVisible()
  await press('1 more earlier')
  await expect.poll(() => isInSight(activeMatch())).toBe(true)
  await expect.element(page.getByText('1 of 1')).toBeVisible()

  await press('Jump to latest')
  await expect.poll(distanceToEnd).toBeLessThanOrEqual(2)
  await userEvent.keyboard('{Escape}')
  // The long reply makes the list grow by far more than the tolerance, so a view that had stopped
  // following would fail the check below.
  receive(prompt('One more thing'), say('And its answer. '.repeat(200)))
  await expect.element(page.getByText('One more thing')).toBeInTheDocument()
  await expect.poll(distanceToEnd).toBeLessThanOrEqual(2)
})

/** The prompts that stand in sight, by their number. */
const promptsInSight = () =>
  [...list().querySelectorAll('[data-kind="user"]')].flatMap((row) => {
    // A prompt counts when its top edge is within the view; one that begins above it doesn't, even
    // if its end can be seen.
    const { top } = row.getBoundingClientRect()
    const view = list().getBoundingClientRect()
    // Takes 731 out of "731: why does". Prompts without such a number, like those about the zebra,
    // are skipped.
    const number = /\d+(?=: why)/.exec(row.textContent)?.[0]
    return number !== undefined && top >= view.top && top < view.bottom ? [{ number: Number(number), top }] : []
  })

/**
 * Scrolls to a share of the whole height, where 0 is the top, and waits until a numbered prompt is
 * in sight. Callers rely on that when they take the first one.
 */
async function scrollTo(share: number) {
  // Setting `scrollTop` from a script sends no wheel event, so one is sent by hand to make this
  // look like a person scrolling up.
  list().dispatchEvent(new WheelEvent('wheel', { deltaY: -1 }))
  list().scrollTop = list().scrollHeight * share
  await frames(20)
  await expect.poll(() => promptsInSight().length).toBeGreaterThan(0)
}

test('a letter that stands nearly everywhere is found where the person reads, and stepped through in both directions', async () => {
  await openConversation(turns(1000))
  await expect.element(page.getByText('999: why does')).toBeVisible()
  await scrollTo(0.7)
  // The topmost prompt marks where the person reads before the first search.
  const { number } = promptsInSight()[0]!
  for (const letter of ['e', 'y']) {
    await find(letter)
    await expect.poll(() => isInSight(activeMatch())).toBe(true)
    await frames(20)
    // A search that began at the first or last match would land hundreds of prompts away; two
    // allow for the small shift that brings a match into sight.
    expect(Math.abs(promptsInSight()[0]!.number - number)).toBeLessThanOrEqual(2)
  }
  // Reads the position out of the counter: "1,234 of 5,678" gives "1234". One comma is removed,
  // which is enough below a million.
  const place = () =>
    page.getByRole('status').getByText(/ of /).element().textContent.split(' of ')[0]!.replace(',', '')
  const before = Number(place())
  // Two steps forward and one back, so 12 becomes 13, 14 and then 13 again.
  await userEvent.keyboard('{Enter}{Enter}{Shift>}{Enter}{/Shift}')
  await expect.poll(() => Number(place())).toBe(before + 1)
})

/** Answers the numbers of all prompts that were seen in some frame since then. */
function watchPrompts(): () => number[] {
  // Collects across frames, so that a prompt which shows for a moment and vanishes is caught as
  // well.
  const seen = new Set<number>()
  let frame = requestAnimationFrame(function look() {
    // Looks for the region directly, because between two openings there is none, and `list`
    // expects one.
    const view = document.querySelector('[role="region"][aria-label="Conversation"]')
    // A list that is in the page but hidden doesn't count, since nobody sees its prompts.
    if (view?.checkVisibility({ visibilityProperty: true })) for (const { number } of promptsInSight()) seen.add(number)
    // Each frame asks for the next and stores its id, so the function returned below can cancel
    // the one that is pending.
    frame = requestAnimationFrame(look)
  })
  return () => {
    cancelAnimationFrame(frame)
    return [...seen]
  }
}

test('a word that nothing was found for moves nobody when the agent writes it, and the next step leads to it', async () => {
  const { receive } = await openConversation(turns(200))
  await expect.element(page.getByText('199: why does')).toBeVisible()
  await scrollTo(0.5)
  await find('zebra')
  await expect.element(page.getByText('No results')).toBeVisible()
  // Keeps both the number and the top edge of the first prompt in sight.
  const [read] = promptsInSight()
  receive(prompt('What is it?'), say('A zebra. '), end())
  // The new match is counted, but none is active: the position stays 0 until the person takes a
  // step.
  await expect.element(page.getByText('0 of 1')).toBeVisible()
  await frames(20)
  // Compares the exact pixel position too, so the smallest jump fails.
  expect(promptsInSight()[0]).toEqual(read)
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => isInSight(activeMatch())).toBe(true)
  await expect.element(page.getByText('1 of 1')).toBeVisible()
})

test('whoever comes back to history that was not kept reads on where they were', async () => {
  const log = turns(400)
  const first = await openConversation(log, { pageRows: 300 })
  await expect.element(page.getByText('399: why does')).toBeVisible()
  // Loads three more pages, so that the place read afterwards lies before what a fresh opening
  // would load.
  for (let load = 0; load < 3; load++) {
    await scrollTo(0)
    await press('Show earlier messages')
    await expect.element(page.getByText('Earlier messages loaded')).toBeInTheDocument()
    await frames(20)
  }
  await scrollTo(0.2)
  const [read] = promptsInSight()
  await first.screen.unmount()

  // Watching starts before the first return and runs through both, to catch any glimpse of the
  // latest messages.
  const shown = watchPrompts()
  // A request that never settles holds the view in its loading state.
  const neverAnswers = { getSessionHistoryEarlier: () => new Promise<never>(() => {}) }
  const short = await openConversation(log, { pageRows: 300, comesBack: true, agent: neverAnswers })
  // The latest prompt is in the document while the loading text is what shows. Leaving at this
  // point must not lose the remembered place, which the next opening needs.
  await expect.element(page.getByText('399: why does')).toBeInTheDocument()
  await expect.element(page.getByText('Loading the conversation')).toBeVisible()
  await short.screen.unmount()

  const { writeUnseen } = await openConversation(log, { pageRows: 300, comesBack: true })
  /** Up to the height of the banner, which has come above what was read at the very top. */
  const isThere = (read: { number: number; top: number }) =>
    promptsInSight().some(({ number, top }) => number === read.number && Math.abs(top - read.top) < 40)
  await expect.poll(() => isThere(read!)).toBe(true)
  // The end of the log is prompt 399, so a flash of it on the way back would exceed this limit.
  expect(Math.max(...shown())).toBeLessThan(read!.number + 20)
  await press('Jump to latest')
  await expect.poll(distanceToEnd).toBeLessThanOrEqual(2)

  await scrollTo(0.5)
  const [latest] = promptsInSight()
  // `turns(400)` is the beginning of `turns(500)`, so the slice holds the turns from 400 on.
  await writeUnseen(...turns(500).slice(log.length))
  await expect.element(page.getByText('Viewing earlier messages')).toBeVisible()
  // New messages at the end leave the person where they came back to; a banner tells them so.
  await expect.poll(() => isThere(latest!)).toBe(true)
})

// The hundred turns push the call `sub` out of the loaded page of 100 rows. The last prompt is
// inside it and names the call in its origin, which has to be enough to show the subagent and open
// its steps.
test('what a subagent does is shown, though its call lies before the messages that are loaded', async () => {
  const origin = { kind: 'subagent', action: 'message', toolCallId: 'sub', name: 'Scout' }
  const task = call('sub', { title: 'Scout', _meta: { orvane: { isSubagent: true } } })
  const steps = [say('I look at the map.', 'step', inside('sub')), end()]
  await openConversation([prompt('Go'), task, ...steps, ...turns(100), prompt('Hurry up', { origin }), end()], {
    pageRows: 100,
  })
  await page.getByRole('button', { name: /Scout/ }).click()
  await expect.element(page.getByText('I look at the map.')).toBeVisible()
})

// "the zebra" stands in the prompt and in the reply, which arrives in two pieces. The anchor names
// row 2, the first piece, so the second of the two matches has to become active.
test('a hit in a reply leads to the reply, though the prompt before it has the same words', async () => {
  await openConversation([prompt('Where is the zebra?'), say('The zebra '), say('is by the tree.'), end()])
  await expect.element(page.getByText('by the tree')).toBeVisible()
  jumpRequests.request('session', { anchor: { logId: 'log', rowId: 2, seq: 2 }, query: 'the zebra' })
  await expect.element(page.getByText('2 of 2')).toBeVisible()
})

// The session has received something before, yet its history comes back empty, marked as not
// found. That must read differently from a conversation that hasn't begun.
test('a conversation whose file is gone says so', async () => {
  const getSessionHistory = async () => ({ epoch: null, lastSeq: 0, updates: [], transcriptStatus: 'not-found' })
  await openConversation([], { session: { lastReceivedAt: '2026-01-01T00:00:00Z' }, agent: { getSessionHistory } })
  await expect.element(page.getByText('Conversation unavailable')).toBeVisible()
})

test('without an index, the search loads what came before', async () => {
  await openConversation([prompt('Where is the zebra?'), say('By the tree.'), end(), ...turns(200)], { pageRows: 300 })
  await find('zebra')
  await press('Search earlier messages')
  await expect.poll(() => isInSight(activeMatch())).toBe(true)
  // `query` answers at once without waiting, so this check comes after the match has been found.
  expect(page.getByText('Only loaded messages are searched').query()).toBeNull()
})

// The title is visible while the step is closed, so unlike a hit in the output, this one gives no
// reason to open it.
test('a title is found where it stands, and its step stays closed', async () => {
  const step = { title: 'Look for tea', kind: 'read', status: 'completed', rawOutput: 'None' }
  await openConversation([prompt('Hi'), call('one', step), say('No.'), end()])
  await find('for tea')
  await expect.poll(() => isInSight(activeMatch())).toBe(true)
  await expect.element(page.getByRole('button', { name: /Look for tea/ })).toHaveAttribute('aria-expanded', 'false')
})

test('the keys lead from match to match and back to where the person wrote', async () => {
  await openConversation([prompt('tea, Tea and more TEA'), say('No coffee?'), end()])
  const composer = page.getByRole('textbox', { name: 'Prompt' })
  await composer.click()
  // The spaces around the word are ignored: in the prompt, "tea" is followed by a comma and still
  // matches.
  await find(' tea ')
  const places: string[] = []
  // The empty key stands for the match that is active right after typing. The third Enter wraps
  // from the last match to the first, and Shift+Enter wraps back.
  for (const key of ['', '{Enter}', '{Enter}', '{Enter}', '{Shift>}{Enter}{/Shift}']) {
    if (key) await userEvent.keyboard(key)
    await expect.poll(() => activeMatch()?.toString()).toBeDefined()
    places.push(activeMatch()!.toString())
  }
  expect(places).toEqual(['tea', 'Tea', 'TEA', 'tea', 'TEA'])
  await userEvent.keyboard('{Escape}')
  await expect.element(composer).toHaveFocus()
  // Closing the search has to remove all painted ranges from the page's highlight registry.
  expect(CSS.highlights.size).toBe(0)
})

test('words that are typed in the transcript, as after an answer, stand in the prompt and run no command', async () => {
  await openConversation([prompt('Hi'), say('Hello.'), end()])
  await expect.element(page.getByText('Hello.')).toBeVisible()
  list().focus()
  // A digit, a space and a copy shortcut leave the focus in the transcript. The anchored pattern
  // below also proves that none of them reached the prompt.
  await userEvent.keyboard('1 {Control>}c{/Control}')
  expect(document.activeElement).toBe(list())
  await userEvent.keyboard('¿Y tú?')
  const composer = page.getByRole('textbox', { name: 'Prompt' })
  // The first character is typed while the transcript has the focus, and it must arrive with the
  // rest.
  await expect.element(composer).toHaveTextContent(/^¿Y tú\?$/)

  // Stands for a command bound to a letter: if it got the key first, the G would be missing from
  // the prompt.
  const runCommand = (event: KeyboardEvent) => event.key === 'G' && event.preventDefault()
  window.addEventListener('keydown', runCommand)
  // Removes the listener even when a check fails, so later tests can type a G.
  onTestFinished(() => window.removeEventListener('keydown', runCommand))
  list().focus()
  await userEvent.keyboard('Go on')
  await expect.element(composer).toHaveTextContent(/^¿Y tú\?Go on$/)
})

test('what somebody has typed since they started the task stands in the prompt, and they write on there', async () => {
  // Has to run before the typing, when no prompt is on the page to take the words. The id is the
  // task of the session opened below, which is how they find their way there.
  holdEarlyWords('task')
  await userEvent.keyboard('and the')
  await openConversation([prompt('Sort the goods')], { session: { id: 'new', taskId: 'task' } })
  const composer = page.getByRole('textbox', { name: 'Prompt' })
  await expect.element(composer).toHaveFocus()
  await userEvent.keyboard(' shelves')
  // The later word follows the earlier ones, so the caret must have been placed at their end.
  await expect.element(composer).toHaveTextContent(/^and the shelves$/)
})

// "is read" occurs in both paragraphs of the reply. The quote has to remember which one was
// selected, not just the words.
test('a selected passage becomes a quote of the prompt, which leads back to it', async () => {
  await openConversation([
    prompt('Hi'),
    say('First the **old** draft is read.\n\nThen it is read.'),
    end(),
    ...turns(300),
  ])
  // Three hundred turns follow the reply, so the search is used to bring it into sight before
  // selecting.
  await find('old draft')
  await expect.poll(() => isInSight(activeMatch())).toBe(true)
  await userEvent.keyboard('{Escape}')
  const words = page.getByText('Then it is read.').element().firstChild!
  list().focus()
  // Offsets 8 to 15 of "Then it is read." cover "is read", without the full stop.
  document.getSelection()!.setBaseAndExtent(words, 8, words, 15)
  await userEvent.keyboard('{Tab}{Enter}')
  // The exact match keeps the two paragraphs out, as they merely contain these words.
  const quote = page.getByText('is read', { exact: true })
  await expect.element(quote).toBeVisible()
  await expect.element(page.getByRole('textbox', { name: 'Prompt' })).toHaveFocus()
  // The painted range must start in the very text node that was selected.
  await expect.poll(() => painted('chat-quote').map((range) => range.startContainer)).toEqual([words])

  // Moves away first, so that the click on the quote has to lead all the way back.
  await press('Scroll to bottom')
  await expect.poll(distanceToEnd).toBeLessThanOrEqual(2)
  await quote.click()
  await expect.poll(() => isInSight(painted('chat-quote')[0])).toBe(true)
})

test("a hit in the agent program's own file opens that part of it, and leads back", async () => {
  const file = numbered([prompt('Where is the zebra?'), say('There, by the tree.'), end(), ...turns(60)])
  // Serves the file as two windows that meet at index 100, chosen by direction alone. The first
  // has nothing earlier and the second nothing later, so one press on the button reaches the end.
  const readTranscriptFileWindow: BackendClient['agent']['readTranscriptFileWindow'] = async (_, { direction }) => {
    const [first, last] = direction === 'around' ? [0, 100] : [100, file.length]
    return {
      history: { epoch: 'file', updates: file.slice(first, last) },
      anchorSeq: direction === 'around' ? 1 : null,
      earlier: direction === 'around' ? null : { fileId: 1, beforeOffset: 100 },
      later: direction === 'around' ? { fileId: 1, afterOffset: 100 } : null,
      identity: { size: 1, headHash: 'a' },
    }
  }
  // The request is made before the conversation opens, so it has to be kept until there is a view
  // to carry it out.
  jumpRequests.request('session', { anchor: { fileId: 1, offset: 20 }, query: 'by the tree' })
  await openConversation(turns(50), { session: { external: true }, agent: { readTranscriptFileWindow } })
  await expect.poll(() => isInSight(activeMatch())).toBe(true)
  await userEvent.keyboard('{Escape}')

  await press('Show later messages')
  // The second window says that nothing later follows, so the button has to go.
  await expect.poll(() => page.getByRole('button', { name: 'Show later messages' }).query()).toBeNull()
  await press('Jump to latest')
  // The conversation ends with prompt 49, while the file's last one is 59; the jump leads out of
  // the file and back to the conversation.
  await expect.element(page.getByText('49: why does')).toBeVisible()
})
