/*
 * Tests comments on a note in a real browser, through the whole note view. Each test opens a
 * window with openNote, which stands in for the back end with plain functions, and then clicks and
 * types as a person would. Where the moment between a request and its answer matters, a promise
 * made by the test holds the answer back. Some of the state lies in modules and not in the window,
 * such as drafts and running starts.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { NewReviewItem, ReviewItem } from '#common/reviews/review-item.ts'
import type { NoteResource } from '#common/tasks/task-resources.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { keyOf } from '#ui/foundation/drafts/local-drafts.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { isPageNeeded } from '#ui/foundation/unsaved-work.ts'
import { sessionOf } from '#ui/session/view/testing/test-view.tsx'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { draftStarts } from '#ui/work/composer/draft-starts.ts'
import { previewIdOf } from '#ui/work/tasks/preview-ids.ts'
import type { Note } from '#ui/work/notes/note-edits.ts'
import { requestNoteComment } from '#ui/work/notes/note-reveal.ts'
import { NoteView } from '#ui/tasks/resources/notes/note-view.tsx'

const content = 'A wheel\n\nA door'
const note = { type: 'markdown', id: 'n', taskId: 't', title: 'Plan', content, version: 1, origin: 'user' }
const answered: ReviewItem = {
  id: 'c',
  taskId: 't',
  kind: 'comment',
  homeKey: 'note:n',
  worktreeId: '',
  root: null,
  path: 'note:n',
  side: 'additions',
  startLine: 1,
  endLine: 1,
  quoted: ['A wheel'],
  excerpt: null,
  baseRevision: null,
  scope: 'working',
  note: { noteId: 'n', version: 1 },
  body: 'Round?',
  originSessionId: null,
  delivery: { state: 'unsent' },
  sends: [],
  replies: [{ author: 'agent', sessionId: 's', createdAt: 5, promptId: null, body: 'Yes, round' }],
  resolvedAt: 6,
  resolvedBySessionId: 's',
  repliesSeenAt: 7,
  sending: false,
  sendingSessionId: null,
  createdAt: 1,
  updatedAt: 6,
}

/**
 * Opens the note with one comment. `agent` and `app` are spread last, so a test can replace any of
 * the default answers.
 */
const openNote = (comment: ReviewItem, agent: object = {}, app: object = {}) => {
  // Never settles, so whatever waits for the repositories or the tasks stays in its loading state
  // throughout the test.
  const pending = () => new Promise<never>(() => {})
  return openTestWindow({
    pages: {
      dashboard: () => <NoteView taskId="t" resource={{ ...note, kind: 'note' } as unknown as NoteResource} />,
      'task-detail': () => 'Task',
    },
    client: {
      app: {
        getTaskContext: async () => ({ items: [note as unknown as Note] }),
        listReviewItems: async () => [comment],
        listTaskResources: async () => [],
        getRepos: pending,
        listTasks: pending,
        ...app,
      } as never,
      agent: { listSessions: async () => [], listAdapters: async () => [], ...agent } as never,
    },
  })
}

// Goes through two ways in which words are at risk: a new comment whose request is still under
// way, and an edit that nobody has saved.
test('the page is kept for the words of a comment until they are stored, or go with the comment', async () => {
  const storing = Promise.withResolvers<void>()
  const comment = { ...answered, replies: [], resolvedAt: null, resolvedBySessionId: null }
  await openNote(
    comment,
    {},
    {
      // Answers only once the test resolves `storing`, which leaves time to look at the page while
      // the comment is not stored yet.
      createReviewItem: async (item: NewReviewItem) => {
        await storing.promise
        return { ...comment, ...item }
      },
      deleteReviewItems: async () => {},
    },
  )
  await page.getByRole('button', { name: 'Add comment' }).click({ force: true })
  const field = page.getByRole('textbox', { name: 'Comment on line 1' })
  await field.fill('Which wheel?')
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  await expect.element(field).not.toBeInTheDocument()
  // The field is gone by now, but its words exist nowhere except in this page until the request is
  // answered.
  expect(isPageNeeded()).toBe(true)
  storing.resolve()
  await expect.poll(isPageNeeded).toBe(false)

  const more = page.getByRole('button', { name: 'More' }).first()
  await more.click()
  await page.getByRole('menuitem', { name: 'Edit comment' }).click()
  await page.getByRole('textbox', { name: 'Edit comment' }).fill('Is it round?')
  // The edit is left unsaved on purpose. Deleting the comment below has to release the page
  // without a save.
  expect(isPageNeeded()).toBe(true)
  await more.click()
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  await expect.poll(isPageNeeded).toBe(false)
})

// Both edits start from "Is it round? And red?". One window adds "deep", the other "really", and
// the saved text must hold both words.
test('a comment that two windows change at once keeps the words of both', async () => {
  const body = 'Is it round? And red?'
  const stored = { ...answered, body, replies: [], resolvedAt: null, resolvedBySessionId: null }
  const updateReviewItemBody = vi.fn<BackendClient['app']['updateReviewItemBody']>(async (_taskId, _id, next) => {
    return Object.assign(stored, { body: next })
  })
  // Hands out copies. With the `stored` object itself, the change below would reach the page's own
  // data at once, and there would be no older text to compare with.
  await openNote({ ...stored }, {}, { updateReviewItemBody, listReviewItems: async () => [{ ...stored }] })
  await page.getByRole('button', { name: 'More' }).click()
  await page.getByRole('menuitem', { name: 'Edit comment' }).click()
  // What the other window does: the stored text changes after editing has begun here and before it
  // is saved.
  stored.body = 'Is it round? And deep red?'
  await page.getByRole('textbox', { name: 'Edit comment' }).fill('Is it really round? And red?')
  await page.getByRole('button', { name: 'Save comment' }).click()
  await vi.waitFor(() => expect(updateReviewItemBody).toHaveBeenCalled())
  expect(stored.body).toBe('Is it really round? And deep red?')
})

// The save covers the text as it was when it was sent. An answer that arrives later must not put
// that older text back over what was typed since.
test('what is written on while a comment is saved stays in its field', async () => {
  const comment = { ...answered, replies: [], resolvedAt: null, resolvedBySessionId: null }
  const saving = Promise.withResolvers<void>()
  const updateReviewItemBody = vi.fn<BackendClient['app']['updateReviewItemBody']>(async (_taskId, _id, body) => {
    await saving.promise
    return Object.assign(comment, { body })
  })
  const listReviewItems = vi.fn<BackendClient['app']['listReviewItems']>(async () => [{ ...comment }])
  const { queryClient } = await openNote(comment, {}, { updateReviewItemBody, listReviewItems })
  await page.getByRole('button', { name: 'More' }).click()
  await page.getByRole('menuitem', { name: 'Edit comment' }).click()
  const field = page.getByRole('textbox', { name: 'Edit comment' })
  await field.fill('Is it round?')
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  await vi.waitFor(() => expect(updateReviewItemBody).toHaveBeenCalled())
  // Typed while the request is held back, so the stored text will end without these words.
  await userEvent.keyboard(' And red?')
  // Forgets the reads from the opening of the note, so that the poll below can only be met by one
  // that follows the save.
  listReviewItems.mockClear()
  saving.resolve()
  // They are read again once the comment is saved.
  await expect.poll(() => listReviewItems.mock.calls.length > 0 && queryClient.isFetching() === 0).toBe(true)
  await expect.element(field).toHaveValue('Is it round? And red?')
})

// Keeps the reply of `answered`, unlike most other tests, since the question is asked for a
// comment that has replies.
test('a comment goes with its replies only when the person has confirmed it', async () => {
  const deleteReviewItems = vi.fn<BackendClient['app']['deleteReviewItems']>(async () => {})
  await openNote({ ...answered, resolvedAt: null, resolvedBySessionId: null }, {}, { deleteReviewItems })
  await page.getByRole('button', { name: 'More' }).click()
  await page.getByRole('menuitem', { name: 'Delete comment' }).click()
  const dialog = page.getByRole('alertdialog', { name: 'Delete comment' })
  await expect.element(dialog).toHaveTextContent(answered.body)
  // Opening the dialog alone must not delete anything; the call is expected only after the second
  // button.
  expect(deleteReviewItems).not.toHaveBeenCalled()
  await dialog.getByRole('button', { name: 'Delete comment' }).click()
  await vi.waitFor(() => expect(deleteReviewItems).toHaveBeenCalledWith('t', ['c']))
})

test("a resolved comment on a note's first line is hidden until somebody is led to it", async () => {
  await openNote(answered)
  // Waits until the note is drawn. Without this the next line could pass just because nothing is
  // there yet.
  await expect.element(page.getByRole('button', { name: 'Add comment' })).toBeInTheDocument()
  expect(page.getByText('Round?').query()).toBeNull()
  requestNoteComment('n', 'c')
  await expect.element(page.getByText('Yes, round')).toBeVisible()
  // Being led to the comment also moves the focus to its card, not only the view.
  await expect.poll(() => document.activeElement?.getAttribute('data-review-comment')).toBe('c')
})

test('a click on the button begins a comment on the first lines when the pointer was over none before', async () => {
  await openNote(answered)
  // It shows only under the pointer.
  await page.getByRole('button', { name: 'Add comment' }).click({ force: true })
  await expect.element(page.getByRole('textbox', { name: 'Comment on line 1' })).toHaveFocus()
})

// The task's draft is already starting the session "first", so the comment can't join it any more
// and has to go into a draft of its own.
test('a comment that is to start a session while another one starts waits in the draft of the next one', async () => {
  const starting = { taskId: 't', draftId: '' }
  const startIds = { sessionId: 'first', initialPromptId: 'p' }
  await taskDrafts.load()
  // The text equals startedText, so the draft has not been changed since its start began.
  taskDrafts.update(starting, () => ({ text: 'Build a car', attachments: [], startIds, startedText: 'Build a car' }))
  const attempt = draftStarts.begin(starting) as AbortSignal
  // The running start is kept in a module, so it is ended even if the test fails; otherwise it
  // would reach into later tests.
  onTestFinished(() => draftStarts.end(starting, attempt))
  const open = { ...answered, replies: [], resolvedAt: null, resolvedBySessionId: null }
  const { router } = await openNote(open, { listTaskSessions: async () => [] })
  await page.getByRole('article').getByRole('button', { name: 'Start session' }).click()
  // The next draft is named after the session that is starting, here "first".
  const draft = previewIdOf({ kind: 'draft', taskId: 't', draftId: 'first' })
  await expect.poll(() => router.state.location.search).toMatchObject({ draft })
  expect(taskDrafts.local.read(keyOf({ taskId: 't', draftId: 'first' }))).toMatchObject({
    text: expect.stringContaining('Round?'),
    reviewItemIds: ['c'],
  })
  expect(taskDrafts.keepUnsent(starting, 'first')).toBe(false)
})

// Last: its notice stays for a while, and lies over the note.
test('comments that are sent again after a lost answer reach the agent once', async () => {
  // Only the first call fails. The later ones resolve to undefined, as the mock has no other
  // answer.
  const sendPrompt = vi.fn<BackendClient['agent']['sendPrompt']>().mockRejectedValueOnce(new ConnectionLostError())
  const open = { ...answered, replies: [], resolvedAt: null, resolvedBySessionId: null }
  await openNote(open, { listTaskSessions: async () => [sessionOf({ taskId: 't' })], sendPrompt })
  await expect
    .poll(async () => {
      // The click is part of the poll and is repeated until a second call has been made, because
      // the button may not be ready right after the failure.
      await page.getByRole('article').getByRole('button', { name: 'Send now' }).click()
      return sendPrompt.mock.calls.length
    })
    .toBe(2)
  // Both calls must be alike in all arguments, so that the second can be recognised as the same
  // prompt and not as a new one.
  expect(sendPrompt.mock.calls[1]).toEqual(sendPrompt.mock.calls[0])
})
