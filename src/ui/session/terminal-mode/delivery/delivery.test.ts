/*
 * Tests how prompts for an agent's terminal are listed, sent, taken back and explained. The first
 * tests work on the list of attempts and the changes to the draft, which are kept per session id
 * outside the tests; each test therefore uses session ids of its own. The tables in the middle
 * check the recovery of a staged prompt and the wording of notices and failures. The last tests
 * run `TerminalPrompts` against a fake back end, and hold back its answers with promises to fix
 * the order of events.
 */
import { expect, test, vi } from 'vitest'
import { CodedError } from '#common/server/coded-error.ts'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { ShownSubmissionAttempt } from '#common/session/session-requests.ts'
import type { TerminalPromptDelivery } from '#common/session/terminal-prompt.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { fakeClient, type FakeRequests } from '#ui/foundation/client/testing/fake-client.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { AttachmentTooLargeError } from '#ui/session/composer/attachments/attachment-errors.ts'
import type { AttachmentUploader } from '#ui/session/composer/attachments/uploader.ts'
import { createSessionDraftStore, type DraftContent } from '#ui/session/composer/drafts/session-drafts.ts'
import { classifySendFailure, terminalDeliveryNotice, terminalDeliveryNoticeText } from './delivery-notice.ts'
import { dropUnsentAttempt } from './deliver-prompt.ts'
import { recordAttemptDraftChange, rewindDraftForVanishedAttempts } from './draft-rewind.ts'
import { recoverTerminalDelivery, type RecoverySteps } from './recover-delivery.ts'
import { reviewItemsToReattach } from './replacement-session.ts'
import {
  findAttemptForDraft,
  listSubmissionAttempts,
  noteSubmissionAttempt,
  reconcileSubmissionAttempts,
  recordSubmissionAttempt,
} from './submission-attempts.ts'
import { TerminalPrompts } from './terminal-prompts.ts'

/**
 * An attempt as the back end tells of it. The text follows from the id, so that a test can write a
 * draft that matches it.
 */
const stored = (attemptId: string, more: Partial<ShownSubmissionAttempt> = {}): ShownSubmissionAttempt => ({
  attemptId,
  text: `text of ${attemptId}`,
  outcome: 'rejected',
  ...more,
})
const idsOf = (sessionId: string) => listSubmissionAttempts(sessionId).map(({ id }) => id)

test('four attempts are listed at most; one that is sent again makes no fifth, and the newest stay', () => {
  const session = 'full'
  reconcileSubmissionAttempts(session, [stored('a'), stored('b'), stored('c'), stored('d', { outcome: 'sending' })])
  expect(recordSubmissionAttempt(session, 'new', [])).toBeNull()
  // Naming an attempt as the one to repeat makes no room while that attempt is still being sent.
  expect(recordSubmissionAttempt(session, 'new', [], 'd')).toBeNull()
  // `a` was rejected, so it may be repeated. The new attempt is listed beside it, which makes five
  // entries for the time being.
  const retry = recordSubmissionAttempt(session, 'text of a', [], 'a')!
  expect(idsOf(session)).toEqual(['a', 'b', 'c', 'd', retry.id])

  // The back end does not know the retry yet, and the page keeps it all the same.
  reconcileSubmissionAttempts(session, [stored('a'), stored('b'), stored('c'), stored('d')])
  expect(idsOf(session)).toEqual(['a', 'b', 'c', 'd', retry.id])
  // `a` is no longer told of and goes. That leaves `b`, `c`, `d`, `e` and the retry, one too many,
  // so the oldest, `b`, goes too.
  reconcileSubmissionAttempts(session, [stored('b'), stored('c'), stored('d'), stored('e')])
  expect(idsOf(session)).toEqual(['c', 'd', 'e', retry.id])
})

test('an attempt of this page keeps its files when the back end tells of it, and its reason until it is settled', () => {
  const session = 'own'
  const file = { id: 'f', name: 'a.txt', mimeType: 'text/plain', path: '/a.txt' }
  const { id } = recordSubmissionAttempt(session, 'with a file', [file])!
  // The page notes something about an attempt that is not listed yet. The note has to wait until
  // the back end tells of `later`.
  noteSubmissionAttempt(session, 'later', { reason: 'pasteRejected', restored: true })
  // The back end's record brings the outcome but no files, so the file in the result can only come
  // from the page.
  reconcileSubmissionAttempts(session, [stored(id, { text: 'with a file' }), stored('later')])
  expect(listSubmissionAttempts(session)).toMatchObject([
    { id, outcome: 'rejected', attachments: [file] },
    { id: 'later', reason: 'pasteRejected', restored: true, attachmentSummaries: [] },
  ])
  // Told a second time, `later` must still have its note: applying it once doesn't use it up.
  reconcileSubmissionAttempts(session, [stored(id), stored('later')])
  expect(listSubmissionAttempts(session)[1]).toMatchObject({ reason: 'pasteRejected', restored: true })
  // Space at the end of the text makes no difference, but the files do: the same text without the
  // file is another draft.
  expect(findAttemptForDraft(session, { text: 'with a file ', attachments: [file] })?.id).toBe(id)
  expect(findAttemptForDraft(session, { text: 'with a file', attachments: [] })).toBeUndefined()

  // Nobody knows what became of it, whatever the back end was told when it began.
  noteSubmissionAttempt(session, id, { outcome: 'uncertain' })
  // The back end still says `sending`, but the page's later knowledge wins. `later` is missing
  // from the answer and leaves the list.
  reconcileSubmissionAttempts(session, [stored(id, { outcome: 'sending' })])
  expect(listSubmissionAttempts(session)).toMatchObject([{ id, outcome: 'uncertain' }])
  // The back end has listed this attempt before, so its absence now means that it is gone. The
  // retry in the test above had never been listed, and stayed.
  reconcileSubmissionAttempts(session, [])
  expect(idsOf(session)).toEqual([])
})

const draft = (text: string): DraftContent => ({ text, attachments: [] })

test('a prompt that an earlier page has stored and never sent is only in the draft', () => {
  const session = 'unsent'
  const clearTerminalSubmissionRecovery = vi.fn<(sessionId: string, id: string) => Promise<void>>(async () => {})
  const client = fakeClient({ agent: { clearTerminalSubmissionRecovery } })
  const own = recordSubmissionAttempt(session, 'Mine', [])!
  // An attempt with a comment and no text. An empty draft must not be taken for it.
  const silent = stored('silent', { text: '', outcome: 'sending', reviewItemIds: ['c'] })
  reconcileSubmissionAttempts(session, [silent, stored('left', { outcome: 'sending' })])
  // None of these may drop anything: the first draft is empty, the second belongs to an attempt of
  // this page, and the third goes on after the stored text.
  for (const text of ['', 'Mine', 'text of left, and more']) dropUnsentAttempt(client, session, draft(text))
  expect(idsOf(session)).toEqual(['silent', 'left', own.id])
  dropUnsentAttempt(client, session, draft('text of left'))
  expect(idsOf(session)).toEqual(['silent', own.id])
  // The back end is told to forget the one dropped attempt and no other.
  expect(clearTerminalSubmissionRecovery.mock.calls).toEqual([[session, 'left']])
})

test('prompts that arrived after all leave the draft again, unless they were changed since', () => {
  // Puts two prompts back into a draft, each above what was there: `mine` becomes `one`, `mine`
  // and then `two`, `one`, `mine`. The `before` of the second change is the `after` of the first,
  // and only the first change opened the composer.
  const put = (sessionId: string) => {
    recordAttemptDraftChange(sessionId, {
      attemptId: 'one',
      restored: draft('one'),
      before: draft('mine'),
      after: draft('one\n\nmine'),
      openedComposer: true,
    })
    recordAttemptDraftChange(sessionId, {
      attemptId: 'two',
      restored: draft('two'),
      before: draft('one\n\nmine'),
      after: draft('two\n\none\n\nmine'),
      openedComposer: false,
    })
  }
  put('kept')
  const all = draft('two\n\none\n\nmine')
  // The attempts have not been seen in a list yet, so their absence says nothing. The next call
  // sees them, and only after that does an empty list mean that they have vanished.
  expect(rewindDraftForVanishedAttempts('kept', [], all)).toBeNull()
  expect(rewindDraftForVanishedAttempts('kept', ['one', 'two'], all)).toBeNull()
  // Both changes are undone in one call, down to the draft before the first. The composer closes
  // because the first change had opened it.
  expect(rewindDraftForVanishedAttempts('kept', [], all)).toEqual({ draft: draft('mine'), closeComposer: true })
  put('continued')
  rewindDraftForVanishedAttempts('continued', ['one', 'two'], all)
  // The person has written on below the restored prompts. Those are still cut away, but the
  // composer stays open for what remains.
  const continued = draft('two\n\none\n\nmine!')
  const rest = { draft: draft('mine!'), closeComposer: false }
  expect(rewindDraftForVanishedAttempts('continued', [], continued)).toEqual(rest)
  put('changed')
  rewindDraftForVanishedAttempts('changed', ['one', 'two'], all)
  // Here the restored prompts were edited themselves. They are now the person's text, and nothing
  // is taken out.
  expect(rewindDraftForVanishedAttempts('changed', [], draft('two!\n\none more\n\nmine'))).toBeNull()
})

const file = { name: 'a.txt', mimeType: 'text/plain', path: '/a.txt' }
const staged = { deliveryId: 'd', prompt: 'Hello', attachments: [file] }

// Each row scripts the answers of the back end and lists the calls expected in order. The prompt
// is saved before the staged one is cancelled, so that a copy exists whichever step fails. When
// the cancelling is refused, the prompt is loaded again: null means that it was sent, and a prompt
// that is still there means that it can't be taken back; both clear the copy. If that second load
// fails, the copy is left alone.
test.each([
  {
    name: 'waits for the person',
    uncertain: false,
    ends: 'recovered',
    did: ['save uncertain', 'cancel waiting_for_user', 'save rejected'],
  },
  {
    name: 'is in doubt',
    uncertain: true,
    ends: 'recovered',
    did: ['save uncertain', 'cancel uncertain', 'save uncertain'],
  },
  { name: 'is gone', loads: [null], ends: 'missing', did: [] },
  {
    name: 'was sent meanwhile',
    cancels: false,
    loads: [staged, null],
    ends: 'already_sent',
    did: ['save uncertain', 'cancel waiting_for_user', 'clear'],
  },
  {
    name: 'only changed its status',
    cancels: false,
    ends: 'unavailable',
    did: ['save uncertain', 'cancel waiting_for_user', 'clear'],
  },
  {
    name: 'can not be read again',
    cancels: false,
    loads: [staged, new Error('gone')],
    ends: 'already_sent',
    did: ['save uncertain', 'cancel waiting_for_user'],
  },
  { name: 'lost its view at once', sees: [false], ends: 'unavailable', did: [] },
  {
    name: 'lost its view when it was saved',
    sees: [true, false],
    ends: 'unavailable',
    did: ['save uncertain', 'clear'],
  },
])(
  'a staged prompt that $name is taken back: $ends',
  async ({ uncertain = false, cancels = true, loads = [], sees = [], ends, did }) => {
    const steps: string[] = []
    // Copies, because the answers are taken out one by one and the rows of the table should stay
    // as they are.
    const [answers, looks] = [[...loads], [...sees]]
    const recovery: RecoverySteps = {
      attemptId: 'a',
      uncertain,
      async load() {
        // The length decides and not the value, since null is an answer too. When the script has
        // run out, the prompt is still staged.
        const answer = answers.length > 0 ? answers.shift()! : staged
        if (answer instanceof Error) throw answer
        return answer
      },
      save: async ({ outcome }) => void steps.push(`save ${outcome}`),
      async cancel(_id, status) {
        steps.push(`cancel ${status}`)
        return cancels
      },
      clear: async () => void steps.push('clear'),
      // A scripted false has to count, which `??` lets through. After the script, the view is
      // there.
      canRecover: () => looks.shift() ?? true,
    }
    const result = await recoverTerminalDelivery(recovery)
    // The id of a recovered file is made from the attempt's id and its place in the list, here
    // `a:0`.
    const payload = { text: 'Hello', attachments: [{ id: 'a:0', ...file }] }
    expect(result).toMatchObject({ status: ends, ...(ends === 'recovered' && { payload }) })
    expect(steps).toEqual(did)
  },
)

/**
 * A row may override the status, as the one in doubt does.
 */
const delivery = (more: object) =>
  ({ kind: 'staged', delivery: { status: 'waiting_for_user', ...more } as TerminalPromptDelivery }) as const
const attempt = (outcome: 'uncertain' | 'rejected', reason?: string, fromStaged = false) => ({
  submission: { outcome, ...(reason && { reason }) },
  fromStaged,
})

// The first two rows differ in count and sender: without them, one message from the default sender
// waits; with 3, one sender and 2 more are named. `promptTooLong` stands twice, because its reason
// is told for a staged prompt and left out for one sent by hand. The patterns that end in `$` also
// prove that no further sentence follows.
test.each([
  { shown: delivery({ reason: 'input_line_not_empty' }), says: /A message from Orvane waits\.$/ },
  {
    shown: delivery({ reason: 'input_line_not_empty', heldCount: 3, heldSenderName: 'Codex' }),
    says: /from Codex and 2 more wait/,
  },
  { shown: delivery({ reason: 'readiness_unverified' }), says: /waits until One is ready/ },
  {
    shown: delivery({ reason: 'version_unreadable' }),
    says: /not been sent to One\. The version of One .* Check the terminal/,
  },
  { shown: delivery({ status: 'uncertain', reason: 'confirmation_missing' }), says: /^Nobody knows whether One/ },
  { shown: attempt('uncertain'), says: /^Nobody knows whether One/ },
  { shown: attempt('rejected', 'promptTooLong'), says: /^Your message was not sent\. Check the terminal\.$/ },
  {
    shown: attempt('rejected', 'stagedWaiting'),
    says: /^Your message was not sent\. An earlier prompt .* Check the terminal\.$/,
  },
  { shown: attempt('rejected', 'promptTooLong', true), says: /not been sent to One\. It is too long/ },
  { shown: attempt('rejected'), dormant: true, says: /^The prompt has not been sent to One\.$/ },
])('a notice says $says', ({ shown, dormant = false, says }) => {
  expect(terminalDeliveryNoticeText(terminalDeliveryNotice(shown, dormant), 'One', translate)).toMatch(says)
})

// A row without a reason expects null, and one without a message expects that there is no toast at
// all. `session_closed` and the lost connection both show none, but only the lost connection
// leaves the outcome open.
test.each([
  {
    error: new AttachmentTooLargeError('a.mov', 10_485_760),
    outcome: 'rejected',
    message: /a\.mov is larger than 10 MB/,
  },
  {
    error: new CodedError('attachment_missing', 'x', { data: { name: 'a.png' } }),
    outcome: 'rejected',
    message: /a\.png/,
  },
  { error: new CodedError('staged_prompt_waiting', 'x'), outcome: 'rejected', reason: 'stagedWaiting' },
  { error: new CodedError('activity_unconfirmed', 'Look first.'), outcome: 'rejected', message: /^Look first\.$/ },
  { error: new CodedError('session_closed', 'x'), outcome: 'rejected' },
  { error: new CodedError('account_locked', 'Locked.'), outcome: 'rejected', message: /^Locked\.$/ },
  { error: new ConnectionLostError(), outcome: 'uncertain' },
  { error: new CodedError('delivery_uncertain', 'x'), outcome: 'uncertain' },
])('a send that failed with $error is $outcome', ({ error, outcome, reason = null, message = /^$/ }) => {
  const failure = classifySendFailure(error)
  expect(failure).toMatchObject({ outcome, reason })
  // A missing toast becomes an empty text, which only the default pattern matches.
  expect(failure.toast?.message ?? '').toMatch(message)
})

test('comments follow a prompt into another session when they belong to it', () => {
  // Holds just the fields that decide whether a comment is carried over; the cast covers the rest.
  const item = (id: string, more: Partial<ReviewItem>) =>
    ({
      id,
      kind: 'comment',
      resolvedAt: null,
      sends: [],
      delivery: { state: 'unsent' },
      ...more,
    }) as unknown as ReviewItem
  // A comment that went to the old session with the given prompt. `p` is the prompt that moves,
  // `q` is another one.
  const sent = (promptId: string) => ({
    delivery: { state: 'sent' as const, sessionId: 'old' },
    sends: [{ sessionId: 'old', promptId, sentAt: 1 }],
  })
  const items = [
    item('unsent', {}),
    item('with it', sent('p')),
    item('with another', sent('q')),
    item('resolved', { resolvedAt: 1 }),
    item('elsewhere', { delivery: { state: 'attached', sessionId: 'third' } }),
    item('attached', { delivery: { state: 'attached', sessionId: 'old' } }),
  ]
  // The prompt names all of the comments, and also one that no longer exists.
  const carried = { id: 'p', text: 'Fix it', attachments: [], reviewItemIds: [...items.map(({ id }) => id), 'gone'] }
  // Carried over are the unsent comment, the one sent with this very prompt and the one attached
  // to the old session. The comment sent with `q`, the resolved one, the one attached to a third
  // session and the missing one stay behind.
  expect(reviewItemsToReattach(carried, items, 'new', 'old')).toEqual({
    text: 'Fix it',
    reattach: ['unsent', 'with it', 'attached'],
  })
})

/** The prompts of a composer whose back end answers as it is told. */
function openComposer(sessionId: string, agent: FakeRequests['agent'], upload?: Promise<PromptAttachment>) {
  // A table that stores nothing and a channel that tells nobody, so the draft lives in memory
  // alone.
  const table = { get: async () => undefined, getAll: async () => [], put: async () => {}, change: async () => {} }
  const channel = { postMessage() {}, addEventListener() {} }
  const draft = createSessionDraftStore({ texts: table, attachments: table, channel }).draftOf(sessionId)
  const flushDraft = vi.fn<(text: string) => Promise<void>>(async () => {})
  const session = { id: sessionId, state: 'idle', strategy: 'terminal' } as SessionRecord
  // Hands the prompt on unchanged and without comments, so a test sees exactly the text it sent.
  const comments = { hold() {}, release() {}, build: (prompt: string) => ({ prompt, reviewItemIds: [] }) }
  // The requests of a test are spread last, and can replace the saving that succeeds by default.
  const prompts = new TerminalPrompts({
    client: fakeClient({ agent: { saveTerminalSubmissionRecovery: async () => {}, ...agent } }),
    draft,
    uploader: { upload: () => upload } as unknown as AttachmentUploader,
    flushDraft,
    view: () => ({ session, comments, hasComposer: true, isAttaching: () => false }),
  })
  return { draft, flushDraft, prompts }
}

const large = { id: 'f', name: 'large.bin', mimeType: 'application/octet-stream', blob: new Blob(['…']) }
const uploaded = { name: large.name, mimeType: large.mimeType, path: '/large.bin' }

test('a prompt that is being prepared is not sent twice when the terminal answers an earlier one', async () => {
  const [answer, upload] = [Promise.withResolvers<void>(), Promise.withResolvers<PromptAttachment>()]
  // The first call hangs until `answer` is resolved; later calls succeed at once.
  const sendPrompt = vi.fn<() => Promise<void>>().mockReturnValueOnce(answer.promise).mockResolvedValue()
  const { prompts } = openComposer('slow', { sendPrompt }, upload.promise)

  const first = prompts.sendTerminalPrompt('First', [])
  // The first prompt must have reached the terminal before the second begins, or the two would
  // overlap while being prepared.
  await vi.waitFor(() => expect(sendPrompt).toHaveBeenCalledOnce())
  const second = prompts.sendTerminalPrompt('Second', [large])
  answer.resolve()
  await first
  // The first send is over, but the second still waits for its upload. The end of the one must not
  // reset the mark of the other.
  expect(prompts.state.read().isPreparing).toBe(true)
  // Sent again during the upload, the same prompt has to be ignored. The two calls counted below
  // are `First` and a single `Second`.
  void prompts.sendTerminalPrompt('Second', [large])
  upload.resolve(uploaded)
  await second
  expect(sendPrompt).toHaveBeenCalledTimes(2)
  expect(prompts.state.read().isPreparing).toBe(false)
})

test('what is written while a prompt is sent stays in the composer alone, whatever is spoken then', async () => {
  const upload = Promise.withResolvers<PromptAttachment>()
  const sendPrompt = vi.fn<(sessionId: string, prompt: string) => Promise<void>>(async () => {})
  const { draft, flushDraft, prompts } = openComposer('written-on', { sendPrompt }, upload.promise)
  draft.write({ text: 'Fix the login', attachments: [large] })
  // The prompt has a line that the draft doesn't, so what was sent can't simply be compared with
  // the draft as a whole.
  const sending = prompts.sendTerminalPrompt('Plan first.\n\nFix the login', [large])
  // Written while the upload holds up the send.
  draft.setText('Fix the login and test it')
  upload.resolve(uploaded)
  await sending
  // The part that was sent is cut from the start of the draft, with the space after it, and the
  // sent file goes too.
  expect(draft.read()).toEqual({ text: 'and test it', attachments: [] })
  expect(flushDraft).toHaveBeenCalledWith('and test it')

  // A spoken prompt goes out by itself, and neither sends nor empties what stands in the composer.
  await prompts.sendSpokenPrompt('Hurry')
  expect(sendPrompt.mock.calls.map(([, prompt]) => prompt)).toEqual(['Plan first.\n\nFix the login', 'Hurry'])
  expect(draft.read().text).toBe('and test it')
})

test('a prompt that could not be stored stands in the composer, where the person is told to look for it', async () => {
  const tellFailure = vi.spyOn(toast, 'error').mockReturnValue('')
  const { draft, prompts } = openComposer('unstored', {
    saveTerminalSubmissionRecovery: () => Promise.reject(new ConnectionLostError()),
    clearTerminalSubmissionRecovery: async () => {},
  })
  draft.setText('Precious')
  await prompts.sendTerminalPrompt('Precious', [])
  // The typed text was in the draft already and must not be doubled, and the failed attempt must
  // not stay in the list.
  expect([draft.read().text, listSubmissionAttempts('unstored')]).toEqual(['Precious', []])
  await prompts.sendSpokenPrompt('Spoken')
  // Spoken words have no draft to fall back on, so they are added below the text that is there.
  expect(draft.read().text).toBe('Precious\n\nSpoken')
  // A lost connection brings no words of its own, so the general message is shown.
  expect(tellFailure.mock.lastCall?.[0].message).toBe(translate('chat.sendFailed.message'))
})

test('whoever writes to an agent in a folder that is no longer trusted can trust it there', async () => {
  const tellFailure = vi.spyOn(toast, 'error').mockReturnValue('')
  const cause = new CodedError('REPO_UNTRUSTED', 'No trust', { data: { locations: [{ kind: 'folder', id: 'f' }] } })
  const { prompts } = openComposer('untrusted', { sendPrompt: () => Promise.reject(cause) })
  await prompts.sendTerminalPrompt('Go on', [])
  // The toast needs the error itself as its cause and not just the message, because the locations
  // are in the error's data.
  expect(tellFailure.mock.lastCall?.[0]).toMatchObject({ message: 'No trust', cause })
})
