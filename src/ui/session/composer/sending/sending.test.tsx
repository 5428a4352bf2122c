/*
 * Runs the composer in a real browser page against a mocked back end, and checks that no prompt is
 * lost or sent twice when a send, an upload, a take-back or an edit goes wrong midway. Many tests
 * hold an answer open with a deferred promise, change something on the page or push an update, and
 * only then settle it. They judge the result by the draft, the calls that reached the mocks and
 * the stored records of sent prompts. The prompt id links these: the page creates it, the mock
 * receives it, and a pushed update carries it back.
 */
import { toast } from 'sonner'
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import '#ui/shell/theme/base.css'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { ComposerDraft } from '#common/session/session-requests.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { numbered, prompt } from '#ui/session/transcript/stream/testing/test-updates.ts'
import { pageAtRest } from '#ui/components/testing/page-at-rest.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import type { ComposerAttachment } from '../attachments/composer-attachment.ts'
import { createDraftsTable } from '#ui/foundation/drafts/drafts-database.ts'
import { sessionDrafts } from '../drafts/session-drafts.ts'
import { renderChat, type TestChat } from '../testing/test-chat.tsx'
import type { SentPrompt } from './sent-prompts.ts'

// Sonner keeps its toasts outside the rendered chat, so a message from one test could still be
// found by the text search of the next.
beforeEach(() => void toast.dismiss())

/**
 * The assertion holds only for a chat with a composer. The test that renders a resting session
 * must not use this helper.
 */
const draftOf = (chat: TestChat) => chat.sending!.draft
const textOf = (chat: TestChat) => draftOf(chat).read().text
/**
 * The page makes up the id itself, so a test can only learn it from the request that reached the
 * mock. Reading a call that has not happened yet throws.
 */
const idOf = (chat: TestChat, call: number) => chat.sendPrompt.mock.calls[call]![0].promptId
const textbox = page.getByRole('textbox', { name: 'Prompt' })
/**
 * Without `exact`, names match by part and regardless of case, so "Edit" would also find "Send
 * edited prompt".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

/**
 * The id is the name, so files within one draft need different names. There is a blob and no path,
 * which marks a file that still has to be uploaded.
 */
const file = (name: string): ComposerAttachment => ({
  id: name,
  name,
  mimeType: 'text/plain',
  blob: new Blob([name]),
})

test('a prompt of which nobody knows whether it arrived is sent again under its own id', async () => {
  const chat = await renderChat()
  // Fails just one call. The prompt comes back after it, so a send is not repeated on its own, and
  // call 1 below belongs to the second Enter.
  chat.sendPrompt.mockRejectedValueOnce(new ConnectionLostError())
  await userEvent.keyboard('Deploy{Enter}')
  await expect.element(page.getByText('(restored)')).toBeVisible()
  await expect.element(textbox).toHaveTextContent('Deploy')
  await userEvent.keyboard('{Enter}')
  expect(idOf(chat, 1)).toBe(idOf(chat, 0))

  chat.sendPrompt.mockRejectedValueOnce(new ConnectionLostError())
  await userEvent.keyboard('Deploy{Enter}')
  await expect.poll(() => textOf(chat)).toBe('Deploy')
  // Control and End put the caret behind the restored text. Call 3 then carries "Deploy it" where
  // call 2 had "Deploy": other words need a new id, as the back end would take the old one for a
  // repetition.
  await userEvent.keyboard('{Control>}{End}{/Control} it{Enter}')
  expect(idOf(chat, 3)).not.toBe(idOf(chat, 2))
})

// `after` is what the record's `isRestored` ends up as. A prompt that may have arrived keeps its
// record, marked as restored, because its id is still needed. `undefined` means that the record is
// gone, as a refused prompt has no use for its old id.
test.each([
  { name: 'may have arrived', error: new ConnectionLostError(), after: true },
  { name: 'was refused', error: new CodedError('account_locked', 'Locked'), after: undefined },
])('a prompt that $name stays in the store until the draft that has it again is stored', async ({ error, after }) => {
  const chat = await renderChat()
  const answer = Promise.withResolvers<unknown>()
  chat.sendPrompt.mockReturnValue(answer.promise)
  await userEvent.keyboard('Deploy{Enter}')
  const stored = () => createDraftsTable<SentPrompt>('sentPrompts').get(idOf(chat, 0))
  await expect.poll(stored).toMatchObject({ state: 'sending' })

  const saved = Promise.withResolvers<void>()
  // Holds the save of the draft open, which stretches the moment when the text is back in the
  // composer but not yet stored. `using` puts the real method back when the test ends, even if it
  // fails.
  using _ = vi.spyOn(draftOf(chat), 'save').mockReturnValue(saved.promise)
  answer.reject(error)
  await expect.poll(() => textOf(chat)).toBe('Deploy')
  await pageAtRest()
  // Were the record marked or removed by now, a page that closed at this moment would leave the
  // prompt neither in the stored draft nor among the prompts to restore. The wait before gives a
  // hasty change time to show.
  expect(await stored()).toMatchObject({ text: 'Deploy', isRestored: false })
  saved.resolve()
  await expect.poll(async () => (await stored())?.isRestored).toBe(after)
})

test('other devices hear at once that a prompt has gone, before somebody sends it from there too', async () => {
  const chat = await renderChat()
  const shared = () => chat.drafts.get(chat.sessionId)
  await userEvent.keyboard('Deploy')
  await expect.poll(shared).toBe('Deploy')
  await userEvent.keyboard('{Enter}')
  await pageAtRest()
  expect([chat.sendPrompt.mock.calls.length, shared()]).toEqual([1, ''])
})

test('what was refused for sure is sent again as a new prompt', async () => {
  const chat = await renderChat()
  // A coded error counts as a refusal, so the back end surely doesn't have the prompt, and a new
  // id can't lead to a second copy.
  chat.sendPrompt.mockRejectedValueOnce(new CodedError('account_locked', 'Locked'))
  await userEvent.keyboard('Deploy{Enter}')
  await expect.poll(() => textOf(chat)).toBe('Deploy')
  await userEvent.keyboard('{Enter}')
  expect(idOf(chat, 1)).not.toBe(idOf(chat, 0))
})

test.each([
  { time: 'before the failure', isEarly: true },
  { time: 'after it was given back', isEarly: false },
])('a prompt that the transcript shows $time is not offered again', async ({ isEarly }) => {
  const chat = await renderChat()
  const answer = Promise.withResolvers<unknown>()
  chat.sendPrompt.mockReturnValue(answer.promise)
  await userEvent.keyboard('Deploy{Enter}')
  const arrive = () => chat.push(prompt('Deploy', { promptId: idOf(chat, 0) }))
  if (isEarly) arrive()
  answer.reject(new ConnectionLostError())
  if (!isEarly) {
    // Pushing the prompt before the text is back would only repeat the early case.
    await vi.waitUntil(() => textOf(chat) === 'Deploy')
    arrive()
  }
  await pageAtRest()
  expect(textOf(chat)).toBe('')
  // In the early case the stream already has the id when the error comes, so the send counts as
  // landed and nothing is restored or announced. In the late case the text had come back with its
  // message; the arrival empties the composer again, but the message stays.
  expect(page.getByText('(restored)').elements()).toHaveLength(isEarly ? 0 : 1)
})

/** The connection is lost during a send, and the person adds to the prompt that came back. */
async function addToRestored(agent: Partial<BackendClient['agent']> = {}) {
  const chat = await renderChat({ agent })
  chat.sendPrompt.mockRejectedValueOnce(new ConnectionLostError())
  await userEvent.keyboard('Deploy{Enter}')
  await expect.poll(() => textOf(chat)).toBe('Deploy')
  await userEvent.keyboard('{Control>}{End}{/Control} and test')
  // The pushed prompt bears the id of the failed send, since the page recognizes an arrival by its
  // id and not by its words.
  return { chat, arrived: prompt('Deploy', { promptId: idOf(chat, 0) }) }
}

test('only what was added to a prompt stays when that arrived after all', async () => {
  const { chat, arrived } = await addToRestored()
  chat.push(arrived)
  // "Deploy and test" without the sent "Deploy" leaves "and test"; the space between them goes,
  // too.
  expect(textOf(chat)).toBe('and test')
})

test('what was added is not sent before the page knows whether the rest arrived', async () => {
  const getSessionHistory = vi.fn<BackendClient['agent']['getSessionHistory']>()
  getSessionHistory.mockResolvedValue({ epoch: 'log', lastSeq: 0, updates: [] })
  const { chat, arrived } = await addToRestored({ getSessionHistory })
  // Clearing forgets the calls made while the chat was opened but keeps the resolved value, so the
  // count below starts at zero. Only the next reading fails, which leaves the page unable to tell
  // whether "Deploy" arrived.
  getSessionHistory.mockClear().mockRejectedValueOnce(new ConnectionLostError())
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => getSessionHistory.mock.calls.length).toBe(1)
  await pageAtRest()
  expect(textOf(chat)).toBe('Deploy and test')

  getSessionHistory.mockResolvedValue({ epoch: 'log', lastSeq: 1, updates: numbered([arrived]) })
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => textOf(chat)).toBe('and test')
  // This Enter only settled what had arrived: the history showed "Deploy", which was taken out of
  // the draft. The one call is still the failed first send, and the rest needs another Enter.
  expect(chat.sendPrompt).toHaveBeenCalledOnce()
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => chat.sendPrompt.mock.lastCall?.[0].prompt).toBe('and test')
})

test('a failed prompt and what was typed meanwhile both stay', async () => {
  const chat = await renderChat()
  const answer = Promise.withResolvers<unknown>()
  chat.sendPrompt.mockReturnValue(answer.promise)
  await userEvent.keyboard('First{Enter}Second')
  // "Second" is already in the composer when the first send fails. The failed prompt therefore
  // goes to the waiting list and is not mixed into the new text.
  answer.reject(new ConnectionLostError())
  await expect.element(page.getByText('(kept)')).toBeVisible()
  expect(textOf(chat)).toBe('Second')
  const waiting = page.getByRole('list', { name: 'Waiting prompts' })
  // The label and the prompt are separate elements, and their text content joins without a space.
  await expect.element(waiting).toHaveTextContent('Not sentFirst')

  // Restoring swaps: the listed prompt moves into the composer, and what was written there takes
  // its place in the list as set aside. Doing it twice brings both back to where they were, so
  // neither text can be overwritten.
  await waiting.getByRole('button', { name: 'Restore' }).click()
  expect(textOf(chat)).toBe('First')
  await expect.element(waiting).toHaveTextContent('Set asideSecond')
  await waiting.getByRole('button', { name: 'Restore' }).click()
  expect(textOf(chat)).toBe('Second')
  await expect.element(waiting).toHaveTextContent('Set asideFirst')

  // Discarding is final, so it asks first. Cancelling the dialog has to leave the prompt in the
  // list.
  await waiting.getByRole('button', { name: 'Discard this prompt' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click()
  await expect.element(waiting).toHaveTextContent('Set asideFirst')
  await waiting.getByRole('button', { name: 'Discard this prompt' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click()
  await expect.element(waiting).not.toBeInTheDocument()
})

test('a prompt that never arrived is told to be not sent once the connection is back, and keeps its id', async () => {
  const getSessionHistory = vi.fn<BackendClient['agent']['getSessionHistory']>()
  getSessionHistory.mockResolvedValue({ epoch: 'log', lastSeq: 0, updates: [] })
  const chat = await renderChat({ agent: { getSessionHistory } })
  const answer = Promise.withResolvers<unknown>()
  chat.sendPrompt.mockReturnValueOnce(answer.promise)
  await userEvent.keyboard('First{Enter}Second')
  // The history can't be read either, so the page has no way to find out what became of the prompt
  // and has to call it not confirmed.
  getSessionHistory.mockRejectedValue(new ConnectionLostError())
  answer.reject(new ConnectionLostError())
  const waiting = page.getByRole('list', { name: 'Waiting prompts' })
  await expect.element(waiting).toHaveTextContent('Not confirmedFirst')

  getSessionHistory.mockResolvedValue({ epoch: 'log', lastSeq: 0, updates: [] })
  // The reconnection makes the page look again. This time the history can be read and lacks the
  // prompt, which turns the doubt into "Not sent".
  chat.emit('reconnect')
  await expect.element(waiting).toHaveTextContent('Not sentFirst')
  await waiting.getByRole('button', { name: 'Restore' }).click()
  await textbox.click()
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => chat.sendPrompt.mock.calls.length).toBe(2)
  // The text is the same as in the first send, so the id may stay. Should the first request still
  // turn up late, the back end carries out only one of them.
  expect(idOf(chat, 1)).toBe(idOf(chat, 0))
})

test('no prompt goes without its files, and none of them is uploaded twice', async () => {
  const uploadAttachment = vi.fn<BackendClient['agent']['uploadAttachment']>(async ({ name }) => ({
    name,
    mimeType: 'text/plain',
    path: `/uploads/${name}`,
  }))
  const chat = await renderChat({ agent: { uploadAttachment } })
  // Only the first upload fails, which is that of a.txt; b.txt goes through the default above.
  uploadAttachment.mockImplementationOnce(async () => {
    throw new Error('The disk is full.')
  })
  draftOf(chat).write({ text: 'Look', attachments: [file('a.txt'), file('b.txt')] })
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Unable to attach a.txt. The disk is full.')).toBeVisible()
  expect(chat.sendPrompt).not.toHaveBeenCalled()
  // The uploaded b.txt now has its path in the draft while a.txt is still without one, so the next
  // Enter uploads a.txt alone.
  expect(draftOf(chat).read()).toMatchObject({
    text: 'Look',
    attachments: [{ name: 'a.txt' }, { path: '/uploads/b.txt' }],
  })

  const slow = Promise.withResolvers<PromptAttachment>()
  uploadAttachment.mockReturnValueOnce(slow.promise)
  // The prompt is fixed when Enter is pressed. What is typed while the upload runs belongs to the
  // next one: "Look" goes out, and of "Look here" the draft keeps "here".
  await userEvent.keyboard('{Enter}{Control>}{End}{/Control} here')
  slow.resolve({ name: 'a.txt', mimeType: 'text/plain', path: '/uploads/a.txt' })
  await expect.poll(() => chat.sendPrompt.mock.calls.length).toBe(1)
  expect(chat.sendPrompt.mock.calls[0]![0]).toMatchObject({
    prompt: 'Look',
    attachments: [{ path: '/uploads/a.txt' }, { path: '/uploads/b.txt' }],
  })
  expect(uploadAttachment.mock.calls.map(([{ name }]) => name)).toEqual(['a.txt', 'b.txt', 'a.txt'])
  // The first try may have brought the file all the same.
  const [first, other, again] = uploadAttachment.mock.calls.map(([{ uploadId }]) => uploadId)
  // The second try for a.txt uses the upload id of the first, and b.txt has its own. The check for
  // a string rules out that two missing ids pass as equal.
  expect([again === first, other === first, first]).toEqual([true, false, expect.any(String)])
  expect(draftOf(chat).read()).toEqual({ text: 'here', attachments: [] })
})

test('whoever leaves a session while files of its prompt are uploaded, and comes back, sends nothing twice', async () => {
  const uploaded = Promise.withResolvers<PromptAttachment>()
  const uploadAttachment = vi.fn<BackendClient['agent']['uploadAttachment']>().mockReturnValue(uploaded.promise)
  const left = await renderChat({ agent: { uploadAttachment } })
  draftOf(left).write({ text: 'Look', attachments: [file('a.txt')] })
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => uploadAttachment.mock.calls.length).toBe(1)
  await left.screen.unmount()

  const { client, sessionId } = left
  // The same session and the same app let the second chat meet the send that the first one left
  // running.
  const back = await renderChat({ sessionId, agent: { uploadAttachment }, app: client.app })
  await userEvent.keyboard('{Enter}')
  uploaded.resolve({ name: 'a.txt', mimeType: 'text/plain', path: '/uploads/a.txt' })
  await expect.poll(() => left.sendPrompt.mock.calls.length).toBe(1)
  await pageAtRest()
  // The send stays with the chat that began it, although that is unmounted: its mock got the one
  // call. The Enter in the second chat started neither a send nor an upload, and the shared draft
  // is empty once the prompt has gone.
  expect([back.sendPrompt.mock.calls.length, uploadAttachment.mock.calls.length, textOf(back)]).toEqual([0, 1, ''])
})

test('a prompt takes twenty files', async () => {
  const uploadAttachment = vi.fn<BackendClient['agent']['uploadAttachment']>()
  const chat = await renderChat({ agent: { uploadAttachment } })
  // One file more than allowed. The count is checked before any upload begins, so nothing reaches
  // the back end and the text stays.
  draftOf(chat).write({ text: 'Look', attachments: Array.from({ length: 21 }, (_, place) => file(`${place}`)) })
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('There are 21 attachments')).toBeVisible()
  expect([uploadAttachment.mock.calls.length, chat.sendPrompt.mock.calls.length, textOf(chat)]).toEqual([0, 0, 'Look'])
})

test('held prompts come back beside what is written, also during the way', async () => {
  const held = {
    restoreId: 'r',
    promptIds: ['h'],
    text: 'Held',
    attachments: [{ name: 'h', mimeType: 'a/b', path: '/h' }],
  }
  const confirmHeldPromptRestore = vi.fn<BackendClient['agent']['confirmHeldPromptRestore']>()
  const answer = Promise.withResolvers<ComposerDraft | null>()
  // One click leads to two calls: the first loses its connection and is repeated with the same
  // restore id. The second stays open so that the draft can change meanwhile.
  confirmHeldPromptRestore.mockRejectedValueOnce(new ConnectionLostError()).mockReturnValueOnce(answer.promise)
  const chat = await renderChat({
    agent: { restoreHeldPrompts: async () => held, confirmHeldPromptRestore },
    log: [
      { type: 'prompt_queued', promptId: 'h', text: 'Held' },
      { type: 'prompts_held', promptIds: ['h'], detail: { message: 'No connection' } },
    ],
  })
  draftOf(chat).setText('Mine')
  await expect.element(page.getByText('No connection')).toBeVisible()
  await button('Edit').click()
  await expect.poll(() => confirmHeldPromptRestore.mock.calls.length).toBe(2)
  const merged = { text: 'Held\n\nMine', attachments: held.attachments }
  expect(confirmHeldPromptRestore.mock.calls[1]).toEqual([chat.sessionId, 'r', ['h'], merged])
  // The merge went out with "Mine" at its end. That old ending is replaced by the current text, so
  // "Held" and the blank line stay in front and "Mine, and more" follows them once.
  draftOf(chat).setText('Mine, and more')
  answer.resolve(merged)
  await expect.poll(() => textOf(chat)).toBe('Held\n\nMine, and more')
  await expect.element(textbox).toHaveFocus()
  expect(draftOf(chat).read().attachments).toMatchObject([{ path: '/h' }])

  // Now the repetition fails as well. The draft must stay as it was, without a second "Held" in
  // front.
  confirmHeldPromptRestore.mockRejectedValue(new ConnectionLostError())
  await button('Edit').click()
  await expect.element(page.getByText('could not be taken back')).toBeVisible()
  expect(textOf(chat)).toBe('Held\n\nMine, and more')
})

test.each([
  { name: 'comes back in front of what is written', reason: 'removed', text: 'Queued\n\nMine' },
  { name: 'comes back although no answer came', reason: 'removed', text: 'Queued\n\nMine', isAnswerLost: true },
  { name: 'stays with the agent that had it first', reason: 'delivered', text: 'Mine' },
])('a queued prompt $name', async ({ reason, text, isAnswerLost = false }) => {
  const removeQueuedPrompt = vi.fn<BackendClient['agent']['removeQueuedPrompt']>().mockResolvedValue()
  // Replaces the resolved answer set above. The outcome has to be the same, because the update in
  // the stream decides and not the answer to the call.
  if (isAnswerLost) removeQueuedPrompt.mockRejectedValue(new ConnectionLostError())
  const queued = { type: 'prompt_queued', promptId: 'q', text: 'Queued', waitsForTurnEnd: true } as const
  const chat = await renderChat({ agent: { removeQueuedPrompt }, log: [queued] })
  draftOf(chat).setText('Mine')
  await button('Edit').click()
  expect(removeQueuedPrompt).toHaveBeenCalledWith(chat.sessionId, 'q')
  // The successful call alone doesn't bring the text back. The agent may have taken the prompt in
  // the meantime, and only the reason in the dropped update tells which came first.
  expect(textOf(chat)).toBe('Mine')
  chat.push({ type: 'prompt_dropped', promptId: 'q', reason })
  await expect.element(button('Edit')).not.toBeInTheDocument()
  expect(textOf(chat)).toBe(text)
  await expect.element(textbox).toHaveFocus()
  // A typed character shows where the caret is: behind the merged text, ready to go on writing.
  await userEvent.keyboard('!')
  expect(textOf(chat)).toBe(`${text}!`)
})

const queued = { type: 'prompt_queued', promptId: 'q', text: 'Queued' } as const
const removed = { type: 'prompt_dropped', promptId: 'q', reason: 'removed' } as const
const historyOf = (...updates: SessionUpdate[]) => ({
  epoch: 'log',
  lastSeq: updates.length,
  updates: numbered(updates),
})
/**
 * Answers a single reading of the history with the queued prompt. Each test chains what the later
 * readings get.
 */
const readQueuedOnce = () =>
  vi.fn<BackendClient['agent']['getSessionHistory']>().mockResolvedValueOnce(historyOf(queued))

// In the first case the page knows that it is offline. In the second it still believes in the
// connection, and only the failing history reading shows that the line is dead.
test.each([
  { name: 'offline', connectionState: 'reconnecting' },
  { name: 'on a dead line', connectionState: 'connected' },
] as const)('a prompt that was not taken back $name does not come with another device', async ({ connectionState }) => {
  const getSessionHistory = readQueuedOnce().mockRejectedValue(new ConnectionLostError())
  const chat = await renderChat({ connectionState, agent: { getSessionHistory }, log: [queued] })
  await button('Edit').click()
  await expect.element(page.getByText('could not be taken back')).toBeVisible()
  // The removal looks just like one that this page asked for. As the take-back was already
  // reported as failed, it must not bring the text here; otherwise two devices would hold the same
  // prompt.
  chat.push(removed)
  await expect.element(button('Edit')).not.toBeInTheDocument()
  expect(textOf(chat)).toBe('')
})

test('a queued prompt that another device takes while the line stands still does not come here, too', async () => {
  const answer = Promise.withResolvers<ReturnType<typeof historyOf>>()
  const getSessionHistory = readQueuedOnce().mockReturnValue(answer.promise)
  const chat = await renderChat({ agent: { getSessionHistory }, log: [queued] })
  await button('Edit').click()
  // The removal arrives while the history reading that the click led to is still open, so another
  // device caused it. The history then shows the prompt as already gone, and there is nothing left
  // to take back.
  chat.push(removed)
  answer.resolve(historyOf(queued, removed))
  await expect.element(button('Edit')).not.toBeInTheDocument()
  expect(textOf(chat)).toBe('')
})

test('a queued prompt that is taken back in a session without a composer stays in sight', async () => {
  const removeQueuedPrompt = vi.fn<BackendClient['agent']['removeQueuedPrompt']>().mockResolvedValue()
  const queued = { type: 'prompt_queued', promptId: 'q', text: 'Deploy' } as const
  const chat = await renderChat({ resting: true, agent: { removeQueuedPrompt }, log: [queued] })
  await button('Edit').click()
  chat.push({ type: 'prompt_dropped', promptId: 'q', reason: 'removed' })
  // Without a composer there is no draft to put the text into, so it is set aside in the list
  // instead of vanishing with the queue entry.
  await expect.element(page.getByRole('list', { name: 'Waiting prompts' })).toHaveTextContent('Set asideDeploy')
})

test.each([
  { name: 'it comes back into an empty composer', log: [], text: 'Sent at the end' },
  { name: 'it is forgotten when it arrived', log: [prompt('Sent at the end', { promptId: 'p' })], text: '' },
])('a page ended while it was sending: $name', async ({ log, text }) => {
  const sessionId = crypto.randomUUID()
  const left = { promptId: 'p', sessionId, text: 'Sent at the end', attachments: [], reviewItemIds: [] }
  const sent = createDraftsTable<SentPrompt>('sentPrompts')
  // Leaves the record of a page that ended during a send: still marked as sending, a minute old,
  // and with nobody left to settle it. The key has to be the prompt id.
  await sent.put('p', { ...left, sentAt: Date.now() - 60_000, state: 'sending', epoch: null, isRestored: false })
  const chat = await renderChat({ sessionId, log })
  await pageAtRest()
  await expect.poll(() => textOf(chat)).toBe(text)
  await userEvent.keyboard('{Enter}')
  // The restored prompt goes out under its stored id, in case the earlier request did arrive. When
  // the transcript already shows that id, the composer is empty and Enter sends nothing.
  expect(chat.sendPrompt.mock.calls.map(([{ promptId }]) => promptId)).toEqual(text ? ['p'] : [])
  // Both cases store their record under the same key, so it is cleared here.
  await sent.put('p', undefined)
})

test('of several prompts that an earlier page could not send, the first is the first to come back', async () => {
  const sessionId = crypto.randomUUID()
  const sent = createDraftsTable<SentPrompt>('sentPrompts')
  const left = { sessionId, attachments: [], reviewItemIds: [], state: 'unconfirmed', epoch: null } as const
  // "q" is stored first and also comes first by its key, but it was sent later than "r". Only
  // sorting by `sentAt` puts "Build it" into the composer.
  await sent.put('q', { ...left, promptId: 'q', text: 'Then test it', sentAt: 2, isRestored: false })
  await sent.put('r', { ...left, promptId: 'r', text: 'Build it', sentAt: 1, isRestored: false })
  const chat = await renderChat({ sessionId })
  await expect.poll(() => textOf(chat)).toBe('Build it')
  await expect.element(page.getByRole('list', { name: 'Waiting prompts' })).toHaveTextContent('Then test it')
})

test('an earlier prompt is written anew in the composer’s place', async () => {
  const answer = Promise.withResolvers<void>()
  const rewindSession = vi.fn<(...request: unknown[]) => Promise<void>>()
  // The first rewind stays open until the test refuses it, and the second succeeds.
  rewindSession.mockReturnValueOnce(answer.promise).mockResolvedValueOnce()
  const chat = await renderChat({ agent: { rewindSession } })
  await userEvent.keyboard('Draft')
  const attachments = [{ name: 'a.txt' }, { name: 'b.txt' }]
  chat.sending!.beginEdit({ type: 'user', id: 'row', sessionId: 's', sourceSeq: 7, content: 'Old', attachments })
  await expect.element(page.getByRole('textbox', { name: 'Editing' })).toHaveFocus()
  await button('Remove a.txt').click()
  await page.getByRole('textbox', { name: 'Editing' }).click()
  // Escape comes while the edit is being sent and must do nothing: leaving now would close the
  // editor in which the failure has to be shown.
  await userEvent.keyboard('{Control>}{End}{/Control} and new{Enter}{Escape}')
  // Only a lost connection is repeated automatically. This refusal goes straight to the editor, so
  // the second call is the one from the button.
  answer.reject(new CodedError('REWIND_BUSY', 'Busy'))
  await expect.element(page.getByRole('alert')).toHaveTextContent('The agent is at work')
  await button('Send edited prompt').click()
  await expect.element(textbox).toHaveTextContent('Draft')
  // The text and the choice of attachments outlived the failure. Indexes refer to the attachments
  // as first sent: without a.txt at 0, b.txt remains as 1.
  expect(rewindSession.mock.calls[1]![1]).toMatchObject({ beforeSeq: 7, text: 'Old and new', keepAttachments: [1] })
})

test('an earlier prompt is open to be written in once its text is there', async () => {
  const chat = await renderChat()
  const loaded = Promise.withResolvers<void>()
  // This reaches the editor only because the store hands out the same draft object for the same
  // key, so the key must match the one that `beginEdit` builds from the session and the entry.
  Object.defineProperty(sessionDrafts.draftOf(`${chat.sessionId}/edit/late`), 'loaded', { value: loaded.promise })
  chat.sending!.beginEdit({ type: 'user', id: 'late', sessionId: 's', sourceSeq: 7, content: 'Old' })
  await pageAtRest()
  const field = page.getByRole('textbox', { name: 'Editing' })
  await expect.element(field).not.toBeInTheDocument()
  loaded.resolve()
  await expect.element(field).toHaveTextContent('Old')
})

test('Escape leaves an earlier prompt, and what was written of it is there the next time', async () => {
  const chat = await renderChat()
  const entry = { type: 'user', id: 'row', sessionId: 's', sourceSeq: 7, content: 'Old' } as const
  const field = page.getByRole('textbox', { name: 'Editing' })
  chat.sending!.beginEdit(entry)
  await expect.element(field).toHaveFocus()
  // Escape closes the editor but keeps its draft. The next `beginEdit` finds text in it and
  // therefore doesn't put "Old" over it.
  await userEvent.keyboard('{Control>}{End}{/Control} and new{Escape}')
  await expect.element(textbox).toBeVisible()
  chat.sending!.beginEdit(entry)
  await expect.element(field).toHaveTextContent('Old and new')
  await button('Cancel').click()
  chat.sending!.beginEdit(entry)
  // Cancel cleared the draft, so it is filled from the entry again. A plain string would match a
  // part of the text and let "Old and new" pass, hence the anchored pattern.
  await expect.element(field).toHaveTextContent(/^Old$/)
})
