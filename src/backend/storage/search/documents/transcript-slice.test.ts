/*
 * Checks which messages a slice read takes from a transcript, where the next read must begin, and
 * when it gives nothing. The helper `read` writes the lines to a temporary file, turns line
 * numbers into offsets for the request, and turns the offsets in the answer back into line
 * numbers. The tables of cases then vary the request alone: the end of a turn, a last line without
 * its end, and files that are gone or changed.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createConversationReads } from '#backend/agents/conversations/conversation-reads.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { agent, testFormat, tool, toTranscript, user, type TestLine } from '../testing/test-transcripts.ts'
import { readTranscriptFileSlice, type FileReadRequest } from './transcript-slice.ts'

/**
 * The key must equal the `adapterId` of the requests below, by which the format is chosen.
 */
const reader = createConversationReads({ teller: testFormat }, createRecordingLogger().logger)
const gone = { adapterId: 'teller', conversationId: 'c', path: '/nowhere/at.all' }

/** Reads messages from a file. Positions are numbers of lines here, not bytes. */
async function read(
  lines: TestLine[],
  { tail = '', turnEndedAfter, stop = false, ...plan }: Partial<FileReadRequest> & Plan = {},
) {
  // The folder lives until the function returns, so the read has to be awaited in here.
  using folder = temporaryFolder()
  const path = join(folder.path, 'transcript.jsonl')
  const text = toTranscript(lines) + tail
  writeFileSync(path, text)
  // Counts characters, which equal the file's bytes only while the test lines are plain ASCII.
  const offsetOf = (line: number) => toTranscript(lines.slice(0, line)).length
  // Gives -1 for an offset at which no line begins, such as the end of the file.
  const lineAt = (offset: number) => lines.findIndex((_, line) => offsetOf(line) === offset)
  // `plan` is spread last, so a case can replace any default, even the conversation or the size.
  const request: FileReadRequest = {
    sessionId: 's',
    conversation: { adapterId: 'teller', conversationId: 'c', path },
    from: 0,
    size: text.length,
    headHash: null,
    toEnd: false,
    closesTrailingLine: false,
    ...(turnEndedAfter !== undefined && { turnEndedAt: offsetOf(turnEndedAfter) }),
    ...plan,
  }
  const { outcome, docs } = await readTranscriptFileSlice(reader, request, () => stop)
  return {
    outcome: outcome.kind,
    messages: docs.map(({ role, body, ordinal }) => `${lineAt(ordinal)} ${role}: ${body}`),
    /** The number of the next line to read. */
    next:
      outcome.kind !== 'read'
        ? null
        : outcome.indexedTo >= offsetOf(lines.length)
          ? lines.length
          : lineAt(outcome.indexedTo),
    isWhole: outcome.kind === 'read' && outcome.indexedTo === text.length,
  }
}

interface Plan {
  tail?: string
  turnEndedAfter?: number
  stop?: boolean
}

const toEnd = { toEnd: true, closesTrailingLine: true }

test.each([
  {
    name: 'text in pieces is one message, which begins where the first piece stands',
    lines: [user('How '), user('are '), user('you?'), agent('Fine')],
    messages: ['0 user: How are you?', '3 assistant: Fine'],
  },
  {
    name: 'a subagent speaks to the agent, not to the user',
    lines: [agent('One '), { say: 'subagent', text: 'aside' }, agent('message')] as TestLine[],
    messages: ['0 assistant: One message'],
  },
  {
    name: 'what the host added is not what the user said',
    lines: [
      user('<reminder>Be kind</reminder> \n'),
      agent('Hm'),
      user('Go <reminder id="1">be\nquick</reminder>on, <reminder>unclosed'),
    ],
    messages: ['1 assistant: Hm', '2 user: Go on, <reminder>unclosed'],
  },
  {
    name: 'nobody typed a summary',
    lines: [user('Typed'), agent('Yes'), user('Summary', { summary: true }), agent(' indeed')],
    messages: ['0 user: Typed', '1 assistant: Yes indeed'],
  },
])('$name', async ({ lines, messages }) => {
  expect(await read(lines, toEnd)).toEqual({ outcome: 'read', messages, next: lines.length, isWhole: true })
})

const turns = [user('First'), agent('Answer'), user('Second'), tool(), agent('So far')]

test.each([
  { name: 'a running turn is left for later', plan: {}, count: 2, next: 2 },
  { name: 'so is the only one', plan: { size: toTranscript(turns.slice(0, 2)).length }, count: 0, next: 0 },
  { name: 'a turn that has ended is read whole', plan: { turnEndedAfter: 5 }, count: 4, next: 5 },
  { name: 'but not the one that began after it', plan: { turnEndedAfter: 2 }, count: 2, next: 2 },
  { name: 'at the end everything is read', plan: { ...toEnd, turnEndedAfter: 2 }, count: 4, next: 5 },
])('$name', async ({ plan, count, next }) => {
  const { messages, ...answer } = await read(turns, plan)
  expect(answer).toMatchObject({ outcome: 'read', next })
  expect(messages).toHaveLength(count)
})

test.each([
  {
    name: 'a last line without its end counts once nobody writes',
    tail: '{"say":"agent","text":"!"}',
    plan: toEnd,
    isRead: true,
  },
  { name: 'not while somebody may', tail: '{"say":"agent","text":"!"}', plan: { toEnd: true }, isRead: false },
  { name: 'nor when it was cut off', tail: '{"say":"agent","te', plan: toEnd, isRead: false },
])('$name', async ({ tail, plan, isRead }) => {
  const { messages, isWhole } = await read([user('Hi'), agent('Ho')], { tail, ...plan })
  expect(messages.at(-1)).toBe(`1 assistant: Ho${isRead ? '!' : ''}`)
  // `next` would be 2 in all three cases; only `isWhole` tells whether the tail was indexed.
  expect(isWhole).toBe(isRead)
})

// The hash is compared only when `from` isn't 0, hence the 10.
test.each([
  { name: 'a file that is gone', plan: { conversation: gone }, outcome: 'missing' },
  { name: 'a file that was cut', plan: { size: 9999 }, outcome: 'changed' },
  { name: 'a file that begins otherwise', plan: { from: 10, headHash: 'other' }, outcome: 'changed' },
  { name: 'a read that nobody waits for', plan: { stop: true }, outcome: 'abandoned' },
])('$name gives no messages', async ({ plan, outcome }) => {
  expect(await read(turns, plan)).toMatchObject({ outcome, messages: [] })
})
