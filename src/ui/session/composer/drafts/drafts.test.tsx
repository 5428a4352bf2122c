/*
 * Tests a draft along its whole way: from one window through the browser's tables and the channel
 * to other windows, and through DraftSync to the back end and back. Stores made by openWindow
 * share no memory and meet only in the tables and on the channel, where the page's own
 * sessionDrafts listens too. Tests with renderChat use sessionDrafts and a fake client, whose
 * drafts map plays the back end's part. The sign of revision() tells throughout whether the back
 * end still lacks something.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { pageAtRest } from '#ui/components/testing/page-at-rest.ts'
import { renderChat } from '../testing/test-chat.tsx'
import { createDraftsTable } from '#ui/foundation/drafts/drafts-database.ts'
import { createDraftSync } from './draft-sync.ts'
import { moveDraft } from './move-draft.ts'
import { createSessionDraftStore, sessionDrafts } from './session-drafts.ts'

/** Another window of the same browser, or the same one after a reload. */
const openWindow = (channel = 'orvane-drafts') =>
  createSessionDraftStore({
    texts: createDraftsTable('texts'),
    attachments: createDraftsTable('attachments'),
    channel: new BroadcastChannel(channel),
  })

/**
 * Opens the draft if this window doesn't have it yet, since draftOf creates what it can't find.
 */
const textOf = (window: ReturnType<typeof openWindow>, id: string) => window.draftOf(id).read().text

test('what was typed and attached is there after a reload, and gone after it was cleared', async () => {
  const blob = new Blob(['picture'], { type: 'image/png' })
  const before = openWindow().draftOf('kept')
  before.setText('Fix')
  before.setText('Fix the login')
  // The status and progress are set here to show that withoutProgress strips them before the
  // attachments are stored.
  before.setAttachments([{ id: 'a', name: 'a.png', mimeType: 'image/png', blob, status: 'uploading', progress: 0.4 }])

  // A draft reads the tables once, when it is created, so each retry needs a new window to see
  // what has been stored since.
  await vi.waitFor(async () => {
    const after = openWindow().draftOf('kept')
    await after.loaded
    const { text, attachments } = after.read()
    expect(text).toBe('Fix the login')
    expect(attachments).toMatchObject([{ id: 'a', name: 'a.png' }])
    expect(attachments[0]).not.toHaveProperty('status')
    expect(await attachments[0]!.blob!.text()).toBe('picture')
    // No back end took the text, so it was stored as pending, and loading it gives a negative
    // revision.
    expect(after.revision()).toBeLessThan(0)
  })

  // The empty text is still pending, so it is stored as a record with an empty text; only a
  // confirmed one is removed. The empty list of files is removed at once.
  before.clear()
  await vi.waitFor(async () => {
    const after = openWindow().draftOf('kept')
    await after.loaded
    expect(after.read()).toEqual({ text: '', attachments: [] })
  })
})

test('a window asks before it closes while a draft exists only there', async () => {
  const setUnsavedWork = vi.fn<(hasUnsavedWork: boolean) => void>()
  Object.assign(globalThis, { __native: { window: { setUnsavedWork } } })
  onTestFinished(() => void Reflect.deleteProperty(globalThis, '__native'))
  const texts = createDraftsTable<never>('texts')
  // The table fails as it does when the browser's storage is full. The spy sits on the same object
  // that the store gets, so restoring it later repairs the running draft.
  const put = vi.spyOn(texts, 'put').mockRejectedValue(new DOMException('full', 'QuotaExceededError'))
  const storage = { texts, attachments: createDraftsTable<never>('attachments'), channel: new BroadcastChannel('full') }
  const draft = createSessionDraftStore(storage).draftOf('unstored')
  await draft.loaded
  draft.setText('Fix')
  draft.setText('Fix it')
  await vi.waitFor(() => expect(put).toHaveBeenCalledTimes(2))
  // Two writes failed, but the second finds the warning already held in #unstored and adds none.
  // The first write that succeeds releases it.
  await vi.waitFor(() => expect(setUnsavedWork.mock.calls).toEqual([[true]]))
  put.mockRestore()
  draft.setText('Fix it now')
  await vi.waitFor(() => expect(setUnsavedWork.mock.calls).toEqual([[true], [false]]))
})

test('what was written moves to another session with its files, beside what is there already', async () => {
  const window = openWindow()
  const [from, to] = [window.draftOf('source'), window.draftOf('target')]
  from.write({ text: 'Go on with this', attachments: [{ id: 'f', name: 'f.txt', mimeType: 'text/plain', path: '/f' }] })
  // The target may not be loaded yet. moveDraft waits for both drafts before it reads them.
  to.setText('Hurry')
  await moveDraft(from, to)
  expect(to.read()).toMatchObject({ text: 'Go on with this\n\nHurry', attachments: [{ id: 'f' }] })
  // The source is emptied because its text and its list of files are still the ones that were read
  // before the target was saved.
  expect(from.read()).toEqual({ text: '', attachments: [] })
})

test('what is typed before the stored text is there comes after it', async () => {
  openWindow().draftOf('early').setText('Stored')
  // The second window must not open before the text is in the table, or it would load nothing to
  // merge with.
  await vi.waitFor(async () => expect(await createDraftsTable('texts').get('early')).toMatchObject({ text: 'Stored' }))
  const draft = openWindow().draftOf('early')
  // This runs before the load can finish, so the draft counts as typed early, and #load merges the
  // stored text in front of it.
  draft.setText('typed')
  await draft.loaded
  expect(draft.read().text).toBe('Stored\n\ntyped')
})

test('files that are still being read outlive the news of another window', async () => {
  const attachments = [{ id: 'f', name: 'f.txt', mimeType: 'text/plain', path: '/f' }]
  await createDraftsTable<unknown>('attachments').put('slow', attachments)
  const read = Promise.withResolvers<void>()
  const files = createDraftsTable<never>('attachments')
  // Bound before the spy replaces the method, so that the delayed version can still call the real
  // one.
  const get = files.get.bind(files)
  vi.spyOn(files, 'get').mockImplementation((key) => read.promise.then(() => get(key)))
  const storage = {
    texts: createDraftsTable<never>('texts'),
    attachments: files,
    channel: new BroadcastChannel('slow'),
  }
  const draft = createSessionDraftStore(storage).draftOf('slow')
  // The before text is empty because the draft has no text yet; with any other value, receive
  // would ignore the news.
  new BroadcastChannel('slow').postMessage({ key: 'slow', text: 'Theirs', before: '' })
  // Gives the message time to arrive while the files are still held back. The draft applies it
  // only after loading, since the end of #load would otherwise replace 'Theirs' with the stored
  // text, which is empty here.
  await pageAtRest()
  read.resolve()
  await vi.waitFor(() => expect(draft.read()).toMatchObject({ text: 'Theirs', attachments: [{ id: 'f' }] }))
})

test('a text that is only shown never takes the place of the written one', async () => {
  const draft = openWindow().draftOf('shown')
  await draft.loaded
  draft.setText('Written')
  // With shown, setText skips #keepText: read() answers the earlier prompt, while storedText() and
  // the table keep 'Written'.
  draft.setText('An earlier prompt', { shown: true })
  await vi.waitFor(async () => expect(await createDraftsTable('texts').get('shown')).toMatchObject({ text: 'Written' }))
  // An edit without shown turns the browsed prompt into the draft, so it replaces 'Written'.
  draft.setText('An earlier prompt, changed')
  expect(draft.storedText()).toBe('An earlier prompt, changed')
})

test('another window follows, unless somebody is writing in it', async () => {
  const [one, other] = [openWindow(), openWindow()]
  // A window drops news about a draft that it hasn't opened, so both open it before anything is
  // typed.
  await Promise.all([one.draftOf('both').loaded, other.draftOf('both').loaded])
  one.draftOf('both').setText('a')
  one.draftOf('both').setText('ab')
  await vi.waitFor(() => expect(textOf(other, 'both')).toBe('ab'))
  other.draftOf('both').setText('abc')
  // This news says that it changed 'ab', but the other window already has 'abc'. The texts differ,
  // so receive leaves 'abc' alone.
  one.draftOf('both').setText('ab!')
  await pageAtRest()
  expect(textOf(other, 'both')).toBe('abc')
})

test('what another window has stored stays, while an older text is still being stored or confirmed here', async () => {
  const texts = createDraftsTable<{ text: string; isPending: boolean }>('texts')
  const isStored = Promise.withResolvers<void>()
  const slow = createSessionDraftStore({
    texts: { ...texts, put: (key, value) => texts.put(key, value).then(() => isStored.promise) },
    attachments: createDraftsTable('attachments'),
    channel: new BroadcastChannel('orvane-drafts'),
  }).draftOf('raced')
  const other = openWindow().draftOf('raced')
  await Promise.all([slow.loaded, other.loaded])
  const next = { text: 'Next', isPending: true }

  slow.setText('Sent')
  // Clearing during the open write leaves a second write waiting. Taking over 'Next' makes the
  // text no longer this window's own, so that write returns without storing the empty text.
  slow.clear()
  other.setText(next.text)
  await vi.waitFor(() => expect(slow.read().text).toBe(next.text))
  isStored.resolve()
  await slow.save()
  expect(await texts.get('raced')).toMatchObject(next)

  other.clear()
  await other.save()
  // Written straight to the table without news, so the other window still believes that the empty
  // text is the stored one. Its markWritten finds 'Next' there and must leave the record as it is.
  await texts.put('raced', next)
  other.markWritten(other.revision())
  await pageAtRest()
  expect(await texts.get('raced')).toMatchObject(next)

  other.clear()
  await other.save()
  other.markWritten(other.revision())
  // Follows markWritten without a pause. If the change read and wrote in separate steps, it could
  // remove 'Next' after having read the empty record.
  await texts.put('raced', next)
  await pageAtRest()
  expect(await texts.get('raced')).toMatchObject(next)
})

test('the back end gets each draft, and gets it again after the connection was lost', async () => {
  const setEditorDraft = vi.fn<(...draft: string[]) => Promise<null>>().mockRejectedValue(new ConnectionLostError())
  const chat = await renderChat({ app: { setEditorDraft } })
  const draft = sessionDrafts.draftOf(chat.sessionId)
  await draft.loaded
  draft.setText('Typed ')
  draft.setText('Typed offline')
  // Both edits fall into one pause in the typing, so a single call carries the last text. The
  // final argument is the text on which it is based, empty because the back end had none.
  await vi.waitFor(() =>
    expect(setEditorDraft.mock.calls).toEqual([['session', chat.sessionId, 'prompt', 'Typed offline', '']]),
  )
  expect(draft.revision()).toBeLessThan(0)

  setEditorDraft.mockResolvedValue(null)
  // The failed write never reached markWritten, so the revision is still negative, and the
  // reconnect sends the text again.
  chat.emit('reconnect')
  await vi.waitFor(() => expect(draft.revision()).toBeGreaterThan(0))
  expect(setEditorDraft).toHaveBeenCalledTimes(2)
})

test.each([
  { name: 'a newer draft of another device is taken over', own: '', shown: 'From the phone' },
  { name: 'a draft that the back end lacks stays', own: 'Mine', shown: 'Mine' },
])('$name', async ({ own, shown }) => {
  const sessionId = crypto.randomUUID()
  // An own text makes the revision negative, and useDraftSync then ignores what its read brings.
  // Without one, the revision is 0 and the answer is taken.
  if (own) sessionDrafts.draftOf(sessionId).setText(own)
  await renderChat({ sessionId, app: { getEditorDraft: async () => 'From the phone' } })
  await vi.waitFor(() => expect(sessionDrafts.draftOf(sessionId).read().text).toBe(shown))
})

test('what another device wrote while the connection was lost is shown when it is back', async () => {
  const chat = await renderChat()
  const draft = sessionDrafts.draftOf(chat.sessionId)
  await draft.loaded
  // Changes the back end without an event, so that only the read after the reconnect can find it.
  chat.drafts.set(chat.sessionId, 'From the phone')
  chat.emit('reconnect')
  await vi.waitFor(() => expect(draft.read().text).toBe('From the phone'))
})

test('undo gives back what a restored backup took out of a prompt', async () => {
  const chat = await renderChat()
  const { sessionId, drafts } = chat
  await userEvent.keyboard('Mend the login')
  await vi.waitFor(() => expect(drafts.get(sessionId)).toBe('Mend the login'))
  // 'Mend' doesn't contain 'Mend the login', so taking it over keeps the longer text as
  // lostText().
  drafts.set(sessionId, 'Mend')
  chat.emit('reconnect')
  await vi.waitFor(() => expect(sessionDrafts.draftOf(sessionId).read().text).toBe('Mend'))
  await userEvent.keyboard('{Control>}z{/Control}')
  await vi.waitFor(() => expect(drafts.get(sessionId)).toBe('Mend the login'))
})

test('undo gives it back on the next page too, also after somebody has written on', async () => {
  const texts = createDraftsTable('texts')
  // In the first two rounds, receiving the new text is what loses the old one. In the third, the
  // text stays the same and the lost one comes from the stored record.
  for (const { now, ...stored } of [
    { text: 'Mend the login', isPending: false, now: 'Mend it' },
    { text: 'Mend the login', isPending: false, now: '' },
    { text: 'Mend it', isPending: false, lost: 'Mend the login', now: 'Mend it' },
  ]) {
    const sessionId = crypto.randomUUID()
    await texts.put(sessionId, stored)
    const draft = sessionDrafts.draftOf(sessionId)
    await draft.loaded
    // The words are lost before a composer is rendered, so its editor can't have them in an undo
    // history of its own.
    draft.receiveText(now)
    const chat = await renderChat({ sessionId, app: { getEditorDraft: async () => now } })
    await userEvent.keyboard('{Control>}z{/Control}')
    await vi.waitFor(() => expect(draft.read().text).toBe('Mend the login'))
    await chat.screen.unmount()
  }
})

test('what two devices wrote at once, one of them offline, ends up in one text', async () => {
  const chat = await renderChat()
  const draft = sessionDrafts.draftOf(chat.sessionId)
  await draft.loaded
  draft.setText('Mend the login')
  await vi.waitFor(() => expect(chat.drafts.get(chat.sessionId)).toBe('Mend the login'))
  // The next write still names 'Mend the login' as its base, so it is refused and answered with
  // this text. rebase doesn't know it, merges both edits and the result is sent again.
  chat.drafts.set(chat.sessionId, 'Please: Mend the login')
  draft.setText('Mend the login, with a test')
  await vi.waitFor(() => expect(chat.drafts.get(chat.sessionId)).toBe('Please: Mend the login, with a test'))
  expect(draft.read().text).toBe('Please: Mend the login, with a test')

  draft.clear()
  await vi.waitFor(() => expect(chat.drafts.get(chat.sessionId)).toBe(''))
  // This text was once sent from here, but confirming the empty one has dropped it from #known. It
  // therefore counts as somebody else's and is merged, not overwritten.
  chat.drafts.set(chat.sessionId, 'Mend the login')
  draft.setText('Hurry')
  await vi.waitFor(() => expect(chat.drafts.get(chat.sessionId)).toBe('Mend the login\n\nHurry'))
})

// The base is 'Mend the login' and one side is empty in both cases, so mergePrompts takes the
// prompt as sent. Cutting it from 'Mend the login and test it' leaves 'and test it'.
test.each([
  { name: 'another device', theirs: '', ours: 'Mend the login and test it' },
  { name: 'this one, while somebody wrote on elsewhere', theirs: 'Mend the login and test it', ours: '' },
])('a prompt that was sent on $name leaves only what was added to it', async ({ theirs, ours }) => {
  const chat = await renderChat()
  const draft = sessionDrafts.draftOf(chat.sessionId)
  await draft.loaded
  draft.setText('Mend the login')
  await vi.waitFor(() => expect(chat.drafts.get(chat.sessionId)).toBe('Mend the login'))
  chat.drafts.set(chat.sessionId, theirs)
  draft.setText(ours)
  await vi.waitFor(() => expect(chat.drafts.get(chat.sessionId)).toBe('and test it'))
  expect(draft.read().text).toBe('and test it')
})

test('what waits for an earlier text to be stored does not take out what another device had written', async () => {
  const answer = Promise.withResolvers<string>()
  // A text as the answer refuses the write, and null accepts it. Only the first call is refused.
  const setEditorDraft = vi
    .fn<(...draft: string[]) => Promise<string | null>>()
    .mockReturnValueOnce(answer.promise)
    .mockResolvedValue(null)
  const draft = openWindow().draftOf('queued')
  await draft.loaded
  const sync = createDraftSync(fakeClient({ app: { setEditorDraft } as never }), 'queued', draft)
  draft.setText('Hurry')
  void sync.flush('Hurry')
  draft.setText('Hurry up')
  const last = sync.flush('Hurry up')
  answer.resolve('Mend the login')
  await last
  // A queued write asks for storedText() when its turn comes, so the last call carries the merged
  // text and not the 'Hurry up' that flush was given.
  expect(setEditorDraft.mock.lastCall?.[3]).toBe('Mend the login\n\nHurry up')
})

test('a prompt that was sent does not come back when its page ended before the back end could answer', async () => {
  const sessionId = crypto.randomUUID()
  // Nothing that it said is still on its way when the next page opens.
  const before = openWindow('of a page that ended').draftOf(sessionId)
  await before.loaded
  before.setText('Mend the login')
  // Puts the prompt into #known, which is stored along with the cleared text. No answer follows,
  // as when the page ends too early.
  before.beginSending('Mend the login')
  before.clear()
  await before.save()
  const drafts = new Map([[sessionId, 'Mend the login']])
  await renderChat({ sessionId, drafts })
  // The empty text is refused first, as the back end has the prompt. The new page finds that
  // prompt in the stored #known, so it merges nothing and sends the empty text again on the new
  // base.
  await vi.waitFor(() => expect(drafts.get(sessionId)).toBe(''))
  expect(sessionDrafts.draftOf(sessionId).read().text).toBe('')
})

test('an answer of the back end that is older than what was sent since brings nothing back', async () => {
  const answer = Promise.withResolvers<string>()
  const getEditorDraft = vi.fn<() => Promise<string>>().mockReturnValueOnce(answer.promise).mockResolvedValue('')
  const chat = await renderChat({ app: { getEditorDraft } })
  const draft = sessionDrafts.draftOf(chat.sessionId)
  await draft.loaded
  draft.setText('Sent')
  draft.clear()
  // The first read began at revision 0. Typing and clearing lead to -1 and -2, and the confirmed
  // write to 2, so the late 'Se' no longer matches and is dropped.
  await vi.waitFor(() => expect(draft.revision()).toBeGreaterThan(0))
  answer.resolve('Se')
  await pageAtRest()
  expect(draft.read().text).toBe('')
})

test('the last of several changes of another device is shown, also when they come faster than their answers', async () => {
  const answers = [Promise.withResolvers<string>(), Promise.withResolvers<string>()]
  const getEditorDraft = vi.fn<() => Promise<string>>().mockResolvedValueOnce('')
  answers.forEach(({ promise }) => getEditorDraft.mockReturnValueOnce(promise))
  const chat = await renderChat({ app: { getEditorDraft } })
  await vi.waitFor(() => expect(getEditorDraft).toHaveBeenCalledTimes(1))
  // The first read must be over before the events come, so that the two open answers belong to
  // them in order.
  await pageAtRest()
  for (const _ of answers) chat.emit('editor-draft-changed', { scopeId: chat.sessionId } as never)
  // A newer read has begun, so this answer is ignored. Taking it would raise the revision, and
  // then the second answer would be dropped as outdated.
  answers[0]!.resolve('From')
  await pageAtRest()
  answers[1]!.resolve('From the phone')
  await vi.waitFor(() => expect(sessionDrafts.draftOf(chat.sessionId).read().text).toBe('From the phone'))
})

test('a window sends nothing older after it has taken over the text of another one', async () => {
  const setEditorDraft = vi.fn<(...draft: string[]) => Promise<null>>().mockResolvedValue(null)
  const [chat, later] = [await renderChat({ app: { setEditorDraft } }), await renderChat({ app: { setEditorDraft } })]
  const draft = sessionDrafts.draftOf(chat.sessionId)
  await draft.loaded
  draft.setText('Sent')
  draft.clear()
  // This window has a store but no DraftSync, so it sends nothing itself. Its news makes the chat
  // cancel the write that still waits for a pause.
  openWindow().draftOf(chat.sessionId).setText('Next')
  await vi.waitFor(() => expect(draft.read().text).toBe('Next'))
  // Typed last, so its pause ends after the chat's would have. Once it has arrived as the only
  // call, nothing older was sent.
  sessionDrafts.draftOf(later.sessionId).setText('Later')
  await vi.waitFor(() =>
    expect(setEditorDraft.mock.calls).toEqual([['session', later.sessionId, 'prompt', 'Later', '']]),
  )
})
