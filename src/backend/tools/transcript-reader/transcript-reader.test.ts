/*
 * Runs the transcript reader against a log and a file that live in memory, with simple pages of at
 * most two messages in place of the real ones. Most tests go through `open`, change the log it
 * returns between reads, and compare the pages or errors that come back. What they cover is
 * rereading after changes, branch points, search matches and paging through file parts. The
 * pending requests and the file cursors are also tested directly, without a reader.
 */
import { expect, test } from 'vitest'
import { planReviewMeta } from '#common/session/plan-review-mark.ts'
import type { SequencedUpdate, SessionHistorySince } from '#common/session/stream.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { FileWindowRequest, TranscriptFileWindow } from '#common/transcript-search/records.ts'
import { mintSearchHitCursor, parseFileWindowCursor, parseSearchHitCursor, writeCursor } from './cursors.ts'
import { hookPendingRequest, pendingSessionRequests } from './pending-requests.ts'
import { transcriptPrefixFingerprint } from '#backend/agents/sessions/messages/prefix-fingerprint.ts'
import type { CursorMinters, ProjectedMessage, TranscriptPages } from './transcript-pages.ts'
import type { BranchPoint } from '#backend/storage/tables/session-source-excerpts.ts'
import {
  createTranscriptReader,
  type ReadPageOptions,
  type StoredRowPlace,
  type TranscriptReaderOptions,
} from './transcript-reader.ts'

/** Pages of two messages, which show only what was said. */
const pages = {
  readSessionId: (argument) => argument.replace('session:', ''),
  // Only prompts become messages, so a log that holds nothing but a permission request has no
  // messages.
  projectMessages: (updates) =>
    updates.flatMap(({ seq, update }, index) =>
      update.type === 'user_prompt' ? [{ number: index + 1, role: 'user', text: update.text, seq }] : [],
    ),
  splitLongMessages: (messages) => [...messages],
  mintPageCursors: ({ total }) => ({
    older: (index) => (index > 0 ? `before ${index}` : null),
    newer: (index) => (index < total - 1 ? `after ${index}` : null),
  }),
  // The seed's index is always on the page. `newer` adds the message after it, any other direction
  // the one before it: in a log of three, index 1 growing `around` gives messages 0 and 1. At an
  // edge the page has just one message.
  buildTranscriptPage({ pending, loadedWindowOnly }, messages, { index, grow }, minters) {
    const [from, to] =
      grow === 'newer' ? [index, Math.min(index + 1, messages.length - 1)] : [Math.max(0, index - 1), index]
    return page(messages, from, to, minters, { pending, loadedWindowOnly })
  },
  // Ignores the cursor and shows the last two messages. With no messages the range is 0 to -1,
  // which `page` turns into an empty slice.
  transcriptPageFromCursor: ({ pending, messages }) =>
    page(messages, Math.max(0, messages.length - 2), messages.length - 1, { older: () => null }, { pending }),
} as TranscriptPages

/**
 * Both ends are inclusive, hence the `to + 1`. Messages are reduced to their texts to keep the
 * expectations short.
 */
const page = (messages: readonly ProjectedMessage[], from: number, to: number, minters: CursorMinters, more: object) =>
  ({
    messages: messages.slice(from, to + 1).map(({ text }) => text),
    nextCursor: minters.older(from),
    newerCursor: minters.newer?.(to) ?? undefined,
    ...more,
  }) as never

const say = (text: string): SessionUpdate => ({ type: 'user_prompt', text })

/**
 * Builds a reader whose log the test can change at any time, since `getSessionHistory` looks at
 * `log` anew on each call. Unless a test passes its own `search`, reading a file window rejects.
 */
function open(options: Partial<TranscriptReaderOptions> = {}) {
  const log = { epoch: 'one' as string | null, updates: [] as SequencedUpdate[], transcriptStatus: 'ok' }
  // The `since` argument of each history read, which shows whether the reader asked for the whole
  // log or only for what is new.
  const asked: (SessionHistorySince | undefined)[] = []
  const add = (...updates: SessionUpdate[]) => {
    // Numbers go on from the log's length, which is right only while the log starts at 1 and has
    // no gaps.
    log.updates = [
      ...log.updates,
      ...updates.map((update, index) => ({ seq: log.updates.length + index + 1, update, at: null })),
    ]
  }
  const reader = createTranscriptReader({
    getCallerSourceLink: () => undefined,
    resolveStoredRow: () => undefined,
    getSessionRecord: () => undefined,
    pages,
    search: { readFileWindow: () => Promise.reject(new Error()), probeFileWindow: () => Promise.reject(new Error()) },
    // There are two sessions, so that a cursor can be tried on a session that exists but is not
    // its own.
    lookupSession: (id) =>
      id === 's' || id === 'other' ? { label: 'Fix', adapterName: 'Agent', adapterId: 'a' } : null,
    async getSessionHistory(_id, since) {
      asked.push(since)
      const isSame = since?.epoch === log.epoch
      // Sends only newer entries when the caller knows this epoch, and the whole log otherwise.
      // `lastSeq` below is that of the whole log in both cases, as the history cache compares it
      // with what it has.
      const updates = isSame ? log.updates.filter(({ seq }) => seq > since!.sinceSeq) : log.updates
      return { ...log, lastSeq: log.updates.at(-1)?.seq ?? 0, updates }
    },
    ...options,
  })
  // Unwraps a page; any other answer, such as `empty`, is returned whole.
  const read = async (readOptions: ReadPageOptions = {}, session = 'session:s') => {
    const answer = await reader.readTranscriptPage(session, readOptions, { sessionId: 'caller' })
    return answer.kind === 'page' ? answer.page : answer
  }
  return { log, asked, add, read }
}

test('a growing conversation is read on from where it was, and anew when it changed', async () => {
  const { log, asked, add, read } = open()
  add(say('1'))
  await read()
  add(say('2'))
  expect(await read()).toMatchObject({ messages: ['1', '2'] })
  expect(await read()).toMatchObject({ messages: ['1', '2'] })
  // The third read asks for entries after 2, gets none, and is answered from the cached log.
  expect(asked).toEqual([undefined, { epoch: 'one', sinceSeq: 1 }, { epoch: 'one', sinceSeq: 2 }])

  // The epoch stays the same, but after 2 comes 5, not 3. The cache can't join that to what it
  // knows, so it asks a second time without `since`.
  log.updates = [say('5'), say('6')].map((update, index) => ({ seq: index + 5, update, at: null }))
  expect(await read()).toMatchObject({ messages: ['5', '6'] })
  expect(asked.at(-1)).toBeUndefined()
})

test('whoever branched off sees what was said before', async () => {
  let link: BranchPoint | undefined
  const { log, add, read } = open({ getCallerSourceLink: () => link })
  add(say('shared'), say('later'))
  // The caller branched after the first entry, so the fingerprint covers that entry alone.
  link = {
    sessionId: 's',
    sourceLastSeq: 1,
    sourcePrefixFingerprint: transcriptPrefixFingerprint(log.updates.slice(0, 1)),
  }
  expect(await read()).toMatchObject({ messages: ['shared'] })
  expect(await read({ beyondBranchPoint: true })).toMatchObject({ messages: ['shared', 'later'] })
  // Emptying the log before `add` makes the numbers start at 1 again, as in a new log. Its first
  // entry is no longer the one that was fingerprinted.
  log.epoch = 'two'
  log.updates = []
  add(say('new'))
  await expect(read()).rejects.toThrow('The conversation “Fix” (session:s) has changed or was reset')
})

const permission: SessionUpdate = {
  type: 'permission_request',
  requestId: 'r',
  toolCall: { toolCallId: 't' },
  options: [],
}

test('a session that only asks has a page, one that says nothing has none', async () => {
  const { log, add, read } = open()
  expect(await read()).toEqual({ kind: 'empty', sessionId: 's', label: 'Fix', agentId: 'a', detail: 'clean' })
  add(permission)
  expect(await read()).toMatchObject({ messages: [], pending: [{ kind: 'permission', requestId: 'r' }] })
  add({ type: 'permission_resolved', requestId: 'r', optionId: 'yes' })
  expect(await read()).toMatchObject({ kind: 'empty' })
  // The entries are the same as before, yet the read fails now, because the status is taken from
  // the latest answer and not from the cache.
  log.transcriptStatus = 'unreadable'
  await expect(read()).rejects.toThrow('could not be read')
  log.transcriptStatus = 'missing'
  await expect(read()).rejects.toThrow('could not locate the file')
  await expect(read({}, 'nobody')).rejects.toThrow('There is no session nobody')
})

test('open requests keep their order, and a plan is open until it is decided', () => {
  // Each update made here carries the same request id, so the later ones speak of the plan that
  // the first one opened.
  const plan = (sessionUpdate: 'tool_call' | 'tool_call_update', outcome?: 'accepted') => {
    const _meta = planReviewMeta({ requestId: 'p', ...(outcome && { outcome }) })
    return { type: 'session_update', update: { sessionUpdate, toolCallId: 't', title: 'Plan', _meta } } as SessionUpdate
  }
  const question: SessionUpdate = { type: 'elicitation_request', requestId: 'q', message: '' }
  // The permission is asked twice on purpose: the second time must neither add an entry nor move
  // the first.
  const entries = [plan('tool_call'), permission, question, permission].map((update) => ({ update }))
  const openIds = (more: SessionUpdate[] = []) =>
    pendingSessionRequests([...entries, ...more.map((update) => ({ update }))]).map(({ requestId }) => requestId)
  expect(openIds()).toEqual(['p', 'r', 'q'])
  expect(openIds([plan('tool_call_update')])).toEqual(['p', 'r', 'q'])
  expect(openIds([plan('tool_call_update', 'accepted')])).toEqual(['r', 'q'])
})

test.each([
  { blockedOn: { kind: 'program', reason: 'permission', message: 'rm' }, view: { kind: 'permission', command: 'rm' } },
  { blockedOn: { kind: 'program', message: 'Go on?' }, view: { questions: [{ question: 'Go on?', options: [] }] } },
  { blockedOn: { kind: 'plan', requestId: 'r' }, view: { kind: 'plan', requestId: 'r', title: 'A plan to review' } },
  { blockedOn: { kind: 'permission', toolName: 'Bash', toolInput: 'ls' }, view: { title: 'Bash', command: 'ls' } },
])('a program in a terminal waits for a $blockedOn.kind', ({ blockedOn, view }) => {
  // These records have no `pendingRequests`, so the request is taken from `blockedOn`.
  expect(hookPendingRequest({ blockedOn } as never)).toMatchObject(view)
})

// The cursor below was minted for entry 2 and the log's epoch is `one`. A row now placed at entry
// 3 counts as gone although that entry exists, and so does a row placed in another epoch.
test.each<{ place: StoredRowPlace | undefined; answer: string }>([
  { place: { kind: 'placed', seq: 2, epoch: 'one' }, answer: '1,2' },
  { place: { kind: 'placed', seq: 3, epoch: 'one' }, answer: 'That match is gone' },
  { place: { kind: 'placed', seq: 2, epoch: 'old' }, answer: 'That match is gone' },
  { place: { kind: 'gone' }, answer: 'That match is gone' },
  { place: undefined, answer: 'That match is gone' },
  { place: { kind: 'running-unnamed' }, answer: 'while “Fix” (session:s) is running' },
  { place: { kind: 'unnamed' }, answer: 'has no lasting name' },
  { place: { kind: 'out-of-step' }, answer: 'are not in step' },
])('a match that is now $place.kind', async ({ place, answer }) => {
  const { add, read } = open({ resolveStoredRow: () => place })
  add(say('1'), say('2'), say('3'))
  const cursor = mintSearchHitCursor({ sessionId: 's', anchor: { kind: 'acp', logId: 'l', rowId: 7, seq: 2 } })
  // Brings pages and errors into one string, so that a single check serves every row of the table.
  const outcome = await read({ cursor }).then(
    (found) => String((found as unknown as { messages: string[] }).messages),
    (err: Error) => err.message,
  )
  expect(outcome).toContain(answer)
  // The wrong session is reported wherever the row is placed now.
  await expect(read({ cursor }, 'other')).rejects.toThrow('minted for a different session')
})

test('a transcript file is read part by part, past those in which nobody speaks', async () => {
  // Each text is a part of the file; its letters are the messages.
  const parts = ['ab', 'cd', '', 'ef']
  let size = 100
  let reads = 0
  // Offsets are indexes into `parts`. The border between parts 0 and 1 is 1, reached from part 1
  // as `beforeOffset` 1 and from part 0 as `afterOffset` 1. `size` is read on each call, so a
  // window carries the size of the moment it was read.
  const at = (index: number): TranscriptFileWindow => ({
    history: {
      epoch: `${index}`,
      updates: parts[index]!.split('').map((text, seq) => ({ seq, update: say(text), at: null })),
    },
    anchorSeq: 0,
    earlier: index > 0 ? { fileId: 1, beforeOffset: index } : null,
    later: index < parts.length - 1 ? { fileId: 1, afterOffset: index + 1 } : null,
    identity: { size, headHash: 'h' },
  })
  const { read } = open({
    search: {
      async readFileWindow(_id, request) {
        reads++
        const { offset, direction } = request as FileWindowRequest
        // Going back from border 1 means part 0, while going forward from it, or opening a match
        // at 1, means part 1.
        return at(direction === 'before' ? offset - 1 : offset)
      },
      probeFileWindow: async () => ({ size, headHash: 'h' }),
    },
  })
  const cursor = mintSearchHitCursor({ sessionId: 's', anchor: { kind: 'file', fileId: 1, offset: 1 } })
  // Follows one kind of cursor until a page has none, and collects the messages of each page.
  const turn = async (from: string, which: 'nextCursor' | 'newerCursor') => {
    const seen: unknown[] = []
    for (let next: string | null | undefined = from; next;) {
      const current = (await read({ cursor: next })) as unknown as Record<string, string | null | undefined>
      seen.push(current.messages)
      next = current[which]
    }
    return seen
  }
  // The match opens on `c`, the first message of its part, so there is nothing before it to fill
  // the page. The next page back comes from part 0.
  expect(await turn(cursor, 'nextCursor')).toEqual([['c'], ['a', 'b']])
  // After `d` comes the empty part 2, which gives no page of its own; the reader goes straight on
  // to `ef`.
  expect(await turn(cursor, 'newerCursor')).toEqual([['c'], ['d'], ['e', 'f']])
  const before = reads
  await turn(cursor, 'newerCursor')
  // The probe still reports the same size and hash, so the second round is served from the cache.
  expect(reads).toBe(before)
  // A file smaller than the 100 it had when it was read can't have merely grown, so cached windows
  // no longer hold.
  size = 10
  await turn(cursor, 'newerCursor')
  expect(reads).toBeGreaterThan(before)
})

// Several rows differ from a neighbour in one respect: `z` alone is refused but accepted together
// with `h`, and `around` is refused when it stands alone, while `before` is not.
test.each<{ members: Record<string, unknown>; isValid: boolean }>([
  { members: { w: 'around', e: 'x', b: 1 }, isValid: true },
  { members: { w: 'before' }, isValid: true },
  { members: { w: 'around' }, isValid: false },
  { members: { w: 'after', z: 1 }, isValid: false },
  { members: { w: 'after', z: 1, h: 'x' }, isValid: true },
  { members: { w: 'after', e: 'x', a: 1, b: 1 }, isValid: false },
  { members: { w: 'up' }, isValid: false },
  { members: { w: 'before', o: 1.5 }, isValid: false },
])('a cursor into a file with $members is valid: $isValid', ({ members, isValid }) => {
  // `members` comes last, so a row can replace a default, as the one with `o: 1.5` does.
  const text = writeCursor('win1.', { s: 's', f: 1, o: 2, ...members })
  // The spaces check that a cursor is still read when blanks surround it.
  expect(parseFileWindowCursor(` ${text} `) !== undefined).toBe(isValid)
  // Valid or not, a file cursor must not be taken for that of a search match.
  expect(parseSearchHitCursor(text)).toBeUndefined()
})
