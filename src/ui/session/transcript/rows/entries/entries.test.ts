/*
 * Checks how a session's updates become transcript rows, and how questions and subagents are read
 * from tool calls. Most tests fold made-up updates into a stream with the shared helpers and
 * compare a short summary, such as the rows' types or a thread's words, with a list. The question
 * parser and the step count are called directly with plain values.
 */
import { describe, expect, test } from 'vitest'
import type { ToolCallEntry, TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'
import { steadyRows } from '#ui/session/transcript/stream/shown-rows.ts'
import {
  call,
  end,
  fold,
  inside,
  news,
  other,
  prompt,
  say,
} from '#ui/session/transcript/stream/testing/test-updates.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { buildTranscriptRows } from '../transcript-rows.ts'
import { parseQuestions } from './questions.ts'
import { countSubagentSteps, subagentThreadItems } from './subagent-threads.ts'

/**
 * Folds the updates, builds the rows with the stream's deferred calls, and keeps just the type of
 * each row.
 */
const kinds = (updates: SessionUpdate[]) => {
  const stream = fold(updates)
  return buildTranscriptRows(steadyRows(stream), stream.deferredToolCalls).entries.map(({ type }) => type)
}
/**
 * Content of the type diff is what marks a call as a change of files.
 */
const diff = { content: [{ type: 'diff', path: 'a.ts', oldText: 'a', newText: 'b' }] }
/**
 * The members are spread last, so a test can replace the mark or the prompt. The call's id is
 * "agent", which the steps below name as their parent.
 */
const subagent = (members: object = {}) =>
  call('agent', { _meta: { orvane: { subagent: true } }, rawInput: { prompt: 'Look around' }, ...members })

// Calls next to each other join into one row unless something stands between them or one of them
// changes files. In the last case no call has the id "gone", so the step has no row to go into and
// must be shown by itself.
test.each([
  {
    name: 'a run of calls is one row',
    updates: [call('1'), call('2'), say('Hm')],
    rows: ['tool_cluster', 'assistant'],
  },
  {
    name: 'a single call stays itself',
    updates: [call('1'), say('Hm'), call('2')],
    rows: ['tool_call', 'assistant', 'tool_call'],
  },
  {
    name: 'changes of files stand alone',
    updates: [call('1'), call('2', diff), call('3')],
    rows: ['tool_call', 'tool_call', 'tool_call'],
  },
  {
    name: 'what a subagent does stands in its row',
    updates: [subagent(), call('1', { _meta: inside('agent') })],
    rows: ['tool_call'],
  },
  {
    name: 'steps of an unknown subagent are shown',
    updates: [call('1', { _meta: inside('gone') })],
    rows: ['tool_call'],
  },
])('$name', ({ updates, rows }) => expect(kinds(updates)).toEqual(rows))

// The index is 1 because the prompt makes the first row.
test('a cluster keeps its place when it grows, and is the same row when it does not', () => {
  const two = fold([prompt('Go'), call('1'), call('2')])
  const before = buildTranscriptRows(two.messages, []).entries[1]
  // The copied array holds the same entries, so the row has to be reused by its entries and not by
  // the array. Without that, an unchanged cluster would count as new with each build.
  expect(buildTranscriptRows([...two.messages], []).entries[1]).toBe(before)
  // Folds the third call onto the earlier stream, as when an update arrives later. The row must be
  // a new object, for its content has changed, but it keeps its id.
  const grown = buildTranscriptRows(fold([call('3')], two).messages, []).entries[1]
  expect(grown).not.toBe(before)
  expect(grown!.id).toBe(before!.id)
})

test('a question that is asked as a form is not shown as a tool call, too', () => {
  const rawInput = { questions: [{ question: 'Which port?', options: [] }] }
  const form = {
    type: 'elicitation_request',
    requestId: 'q',
    message: 'Which port?',
    questions: [{ question: 'Which port?', options: [] }],
  } as const
  // The first call asks the same question as the form and goes. The second has no questions to
  // ask, so it stays a tool call.
  expect(kinds([call('ask', { rawInput }), call('other', { rawInput: { questions: [] } }), form])).toEqual([
    'tool_call',
    'elicitation_request',
  ])
})

// Cases without an expected value ask for undefined, so a list that is empty or partly unreadable
// counts as no questions at all. A missing description becomes an empty text, and a multiSelect of
// 1 becomes true.
test.each([
  {
    name: 'options of the wrong kind are left out',
    input: { questions: [{ question: 'Port?', options: ['a', { label: 'Yes' }], multiSelect: 1 }] },
    expected: [{ question: 'Port?', options: [{ label: 'Yes', description: '' }], multiSelect: true }],
  },
  { name: 'one question that cannot be read spoils all', input: { questions: [{ question: 'Port?' }, {}] } },
  { name: 'no questions', input: { questions: [] } },
  { name: 'no input', input: null },
])('questions of a tool call: $name', ({ input, expected }) => expect(parseQuestions(input)).toEqual(expected))

test('the steps of a subagent count, loaded or not', () => {
  const loaded = [7, 12].map((sourceSeq) => ({ type: 'tool_call', sourceSeq }) as TranscriptEntry)
  expect(countSubagentSteps('agent', loaded, undefined)).toBe(2)
  // The stored count of 40 holds up to position 10, so step 7 is already in it and only step 12 is
  // added: 41. Adding both would count step 7 twice.
  expect(countSubagentSteps('agent', loaded, { asOfSeq: 10, byCard: { agent: 40 } })).toBe(41)
})

describe('the thread of a subagent', () => {
  // Gives the thread's status first and then the words of each item, so one list tells both.
  const threadOf = (updates: SessionUpdate[]) => {
    const { messages } = fold(updates)
    const parent = messages.find(
      (entry): entry is ToolCallEntry => entry.type === 'tool_call' && entry.isSubagent === true,
    )
    const { items, status } = subagentThreadItems(messages, [], parent!)
    return [status, ...items.map(wordsOf)]
  }
  // Entries other than messages are told by their type, so one that wrongly gets into the thread
  // shows up in the comparison.
  const wordsOf = (entry: TranscriptEntry) => {
    if (entry.type === 'user') return entry.content
    if (entry.type === 'assistant')
      return entry.content.map((block) => (block.type === 'text' ? block.text : '')).join('')
    return entry.type
  }
  // Marked as said inside the call "agent", which is what puts it into that thread.
  const found = say('Found it', undefined, inside('agent'))
  // Completes the call with its answer as content, apart from the messages said along the way.
  const finished = (answer: string) =>
    news('agent', { status: 'completed', content: [{ type: 'content', content: { type: 'text', text: answer } }] })

  // The prompt comes first in each thread. An answer that differs from the last message is added
  // at the end, and one that repeats it is not. In the last case the message sent to the subagent
  // joins its thread, while the thought, which carries no mark of the subagent, stays out.
  test.each([
    { name: 'running', updates: [subagent(), found], thread: ['running', 'Look around', 'Found it'] },
    {
      name: 'finished',
      updates: [subagent(), found, finished('In a.ts')],
      thread: ['completed', 'Look around', 'Found it', 'In a.ts'],
    },
    {
      name: 'its answer is what it said last',
      updates: [subagent(), found, finished('Found it'), end()],
      thread: ['completed', 'Look around', 'Found it'],
    },
    {
      name: 'with a message for it',
      updates: [
        subagent(),
        prompt('Also look at b.ts', {
          origin: { kind: 'subagent', action: 'message', toolCallId: 'agent', name: 'Finder' },
        }),
        other('agent_thought_chunk', { content: { type: 'text', text: 'Hm' } }),
      ],
      thread: ['running', 'Look around', 'Also look at b.ts'],
    },
  ])('$name', ({ updates, thread }) => expect(threadOf(updates)).toEqual(thread))
})
