/*
 * Draws whole transcripts in a real browser and checks what a person sees and can do in the rows.
 * Entries are either written by hand or folded from raw agent updates, and openTranscript takes
 * them together with the scope callbacks that a test needs. Rows appear asynchronously, so most
 * checks poll or wait for an element before anything is counted.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'
import { shownRows } from '#ui/session/transcript/stream/shown-rows.ts'
import { echo, end, fold, other, say } from '#ui/session/transcript/stream/testing/test-updates.ts'
import { openTranscript, testClient, viewOf } from '../testing/test-page.tsx'
import type { EditOffer } from '../transcript-scope.ts'

const head = { sessionId: 'session', timestamp: '2026-03-01T10:00:00Z' }
const prompt: TranscriptEntry = { ...head, type: 'user', id: 'prompt', content: 'Fix it' }
const reply = (id: string, text: string): TranscriptEntry => ({
  ...head,
  type: 'assistant',
  id,
  content: [{ type: 'text', text }],
})
/**
 * Queries the document anew on each call, so it can be polled. The order is that of the page, with
 * the prompt's footer first.
 */
const footers = () => [...document.querySelectorAll('[data-slot="message-footer"]')]

// Takes back the clipboard spy, so it doesn't reach into later tests.
afterEach(() => void vi.restoreAllMocks())

test('only the last words of a turn have a footer, once the turn has ended', async () => {
  const transcript = await openTranscript({
    transcript: viewOf([prompt, reply('a', 'First I look.'), reply('b', 'Done.')]),
    turnActive: true,
  })
  await expect.poll(() => footers().length).toBe(1)
  await transcript.show({ turnActive: false })
  await expect.poll(() => footers().length).toBe(2)
  // The age and the dot come from the 'age' mode, which only the latest reply has.
  expect(footers()[1]!.closest('[data-conversation-row]')?.textContent).toMatch(/^Done\..* ago · /)
  await userEvent.hover(transcript.screen.getByText('Fix it'))
  // The footer is in the page before the hover; only its opacity changes, and polling allows for a
  // transition.
  await expect.poll(() => getComputedStyle(footers()[0]!).opacity).toBe('1')
})

test('a picture of another machine in a reply is fetched when the person asks for it', async () => {
  // One address lies at the page's own origin and the other has no scheme. Both must wait for a
  // click.
  const addresses = [`${location.origin}/chart.png?read=1`, '//elsewhere.example/b.png']
  const content = addresses.map((uri) => ({ type: 'image' as const, data: '', mimeType: 'image/png', uri }))
  const { screen } = await openTranscript({ transcript: viewOf([{ ...head, type: 'assistant', id: 'a', content }]) })
  const offers = screen.getByRole('button', { name: /^Show image from / })
  await expect.element(offers.first()).toBeVisible()
  const fetched = () =>
    Array.from(document.querySelectorAll<HTMLImageElement>('[data-conversation-row] img'), ({ src }) => src)
  // Two offers and no image element prove that nothing was requested yet.
  expect([offers.elements().length, fetched()]).toEqual([2, []])
  await offers.first().click()
  // Accepting one picture must not fetch the other.
  await expect.poll(fetched).toEqual(addresses.slice(0, 1))
})

test.each<{ unavailable: EditOffer['unavailable']; isShown: boolean; isDisabled?: boolean }>([
  { unavailable: undefined, isShown: true, isDisabled: false },
  { unavailable: 'busy', isShown: true, isDisabled: true },
  { unavailable: 'first', isShown: false },
  { unavailable: 'history', isShown: false },
])('a prompt can be edited unless it is $unavailable', async ({ unavailable, isShown, isDisabled }) => {
  const onEdit = vi.fn<() => void>()
  // Without a reason the key is left out altogether, not set to undefined.
  const offer: EditOffer = unavailable ? { unavailable, onEdit } : { onEdit }
  const { screen } = await openTranscript({ transcript: viewOf([prompt]), editOfferOf: () => offer })
  await expect.element(screen.getByText('Fix it')).toBeVisible()
  const button = screen.getByRole('button', { name: 'Edit' })
  expect(button.elements()).toHaveLength(isShown ? 1 : 0)
  if (!isShown) return
  // Forcing the click skips the wait for an enabled button, so the busy case gets as far as
  // proving that onEdit isn't called.
  await button.click({ force: true })
  expect(onEdit).toHaveBeenCalledTimes(isDisabled ? 0 : 1)
})

test('another session can begin from any message but the one that the agent is writing', async () => {
  const rows = [prompt, reply('a', 'First I look.'), reply('b', 'And')].map((row, sourceSeq) => ({ ...row, sourceSeq }))
  const onGoOnFrom = vi.fn<(seq: number) => void>()
  const { screen } = await openTranscript({ transcript: viewOf(rows), turnActive: true, onGoOnFrom })
  const item = screen.getByRole('menuitem', { name: 'New session from here' })
  await screen.getByText('And', { exact: true }).click({ button: 'right' })
  await expect.element(item).toHaveAttribute('aria-disabled', 'true')
  // Closes the first menu, so the item found next belongs to the second one.
  await userEvent.keyboard('{Escape}')
  await screen.getByText('First I look.').click({ button: 'right' })
  await item.click()
  expect(onGoOnFrom).toHaveBeenCalledWith(1)
})

test('what is copied comes from the view that knows better, else from the message', async () => {
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  // Only the prompt has a text here. The reply gets null and falls back to the text of its own
  // blocks.
  const texts: Record<string, string> = { prompt: 'Fix **it**' }
  const { screen } = await openTranscript({
    transcript: viewOf([prompt, reply('a', 'Done.')]),
    copyTextOf: (id) => texts[id] ?? null,
  })
  // The same name is meant twice: after the first click the prompt's button is called 'Copied', so
  // the first exact 'Copy' is then the reply's.
  for (const name of ['Copy', 'Copy']) await screen.getByRole('button', { name, exact: true }).first().click()
  expect(write.mock.calls.flat()).toEqual(['Fix **it**', 'Done.'])
  await expect.element(screen.getByRole('button', { name: 'Copied' }).first()).toBeVisible()
})

test('a selection over several messages holds their words, without the times and labels beside them', async () => {
  const { screen, node } = await openTranscript({
    transcript: viewOf([prompt, reply('a', 'Run this:\n\n```ts\nopen()\n```')]),
  })
  await expect.element(screen.getByText('open()')).toBeVisible()
  // The footers must be there before the selection is made, or the test would pass without any
  // times to leave out.
  await expect.poll(() => footers().length).toBe(2)
  getSelection()!.selectAllChildren(node())
  // Splitting at white space ignores the line breaks between rows, while any word of a time, a
  // button or the code block's label would make the list longer.
  expect(getSelection()!.toString().match(/\S+/g)).toEqual(['Fix', 'it', 'Run', 'this:', 'open()'])
})

test('a log that an agent quotes stands there without the colours of its terminal', async () => {
  // Holds a colour sequence around 'ok' and a terminal link around 'cart.ts'. The exact match
  // below fails if a part of either is left in the text.
  const log = '\u001b[32mok\u001b[0m \u001b]8;;https://example.com\u0007cart.ts\u001b]8;;\u0007'
  const { screen } = await openTranscript({ transcript: viewOf([prompt, reply('a', `\`\`\`\n${log}\n\`\`\``)]) })
  await expect.element(screen.getByText('ok cart.ts', { exact: true })).toBeVisible()
})

test('a picture on the disk shows beside its prompt, and opens at its full size', async () => {
  const bytes = new TextEncoder().encode('<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"/>')
  // Answers as if the whole file came in one read, with its end equal to its total size.
  testClient.app.readFile.mockResolvedValue({
    bytes,
    mimeType: 'image/svg+xml',
    end: bytes.length,
    totalBytes: bytes.length,
  })
  const files = [
    { name: 'shot.svg', mimeType: 'image/svg+xml', path: '/tmp/shot.svg' },
    { name: 'notes.txt', mimeType: 'text/plain', path: '/tmp/notes.txt' },
  ]
  const { screen } = await openTranscript({
    transcript: viewOf([{ ...prompt, type: 'user', attachments: files } as TranscriptEntry]),
  })
  await expect.element(screen.getByRole('img', { name: 'shot.svg' })).toBeVisible()
  // The text file must not become a picture.
  expect(screen.getByRole('img').elements()).toHaveLength(1)
  await screen.getByRole('img', { name: 'shot.svg' }).click()
  await expect.element(screen.getByRole('dialog', { name: 'shot.svg' })).toBeVisible()
})

test('a session is drawn whatever its agent has sent', async () => {
  // Only the last step is well formed. The others are null, a bare string and a step whose content
  // is an object, and none of them may keep 'Look' from showing.
  const plan = [null, 'x', { content: {} }, { content: 'Look', status: 'pending' }]
  // The name isn't a string, so the 'notes.txt' expected below can only come from the address.
  const content = { type: 'resource_link', uri: 'file:///notes.txt', name: {}, mimeType: 5 }
  const stream = fold([
    echo('See'),
    other('user_message_chunk', { content }),
    other('plan', { entries: plan }),
    other('plan_update', { plan: { type: 'items', entries: plan } }),
    other('notice', { title: {}, severity: null, description: [{}] }),
    other('compaction_update', {
      compactionId: 'c',
      status: 'failed',
      summary: [{ type: 'text', text: 'Kept' }],
      error: {},
    }),
    say('Done.'),
    end(),
  ])
  // Going through fold and shownRows covers the whole way from raw updates to drawn rows.
  const { screen } = await openTranscript({ transcript: viewOf(shownRows(stream)) })
  // The error is an object without any text, so the opened section has to show the summary 'Kept'.
  await screen.getByText('Unable to compact the conversation').click()
  for (const text of ['notes.txt', 'Look', 'Kept', 'Done.']) await expect.element(screen.getByText(text)).toBeVisible()
})
