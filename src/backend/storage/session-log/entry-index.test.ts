/*
 * Checks how log entries are described one after another, each in the context left by those before
 * it. Small builders make the entries, `describeLog` turns every description into a short string,
 * and a table compares whole logs with the expected strings. As the context runs through a log,
 * the order of its entries is part of each case, and one wrong step can also show in later lines.
 */
import { describe, expect, test } from 'vitest'
import { injectContextBlock } from '#common/prompts/injected-context.ts'
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import { planReviewMeta } from '#common/session/plan-review-mark.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { describeEntry, startOfLog } from './entry-index.ts'

/**
 * The cast lets the builders leave out fields that the cases don't need.
 */
const agent = (update: object): SessionUpdate => ({ type: 'session_update', update: update as AcpSessionUpdate })
/**
 * Calls without an id share the message `m`, so they count as pieces of one message. A parent id
 * marks the text as a subagent's; without one, no `_meta` is added at all.
 */
const says = (text: string, messageId = 'm', parentToolCallId?: string) =>
  agent({
    sessionUpdate: 'agent_message_chunk',
    messageId,
    content: { type: 'text', text },
    ...(parentToolCallId && { _meta: { orvane: { parentToolCallId } } }),
  })
const user = (content: object) => agent({ sessionUpdate: 'user_message_chunk', content })
const text = (value: string) => user({ type: 'text', text: value })
const image = user({ type: 'image', data: '', mimeType: 'image/png' })
/**
 * `more` is spread last, so a case can add fields or replace the empty title.
 */
const tool = (toolCallId: string, more: object = {}) =>
  agent({ sessionUpdate: 'tool_call', toolCallId, title: '', ...more })
const toolUpdate = (toolCallId: string, more: object = {}) =>
  agent({ sessionUpdate: 'tool_call_update', toolCallId, ...more })

/** Describes each entry by its cut and its keys. */
function describeLog(entries: SessionUpdate[]): string[] {
  let context = startOfLog
  return entries.map((entry) => {
    // A context that held a Map or a Set would come back from JSON as an empty object and spoil
    // the entries after it.
    const { cut, refs, context: after } = describeEntry(context, entry)
    // The context is stored as JSON between runs.
    context = JSON.parse(JSON.stringify(after)) as typeof after
    // The keys keep their order, so the expected strings fix that too: `1 tc:step p:card` has the
    // call before its parent.
    return [cut, ...refs].join(' ')
  })
}

/**
 * Only the path differs between edits, so it alone decides whether one counts as an edit of the
 * plan.
 */
const editOf = (path: string) => ({ kind: 'edit', rawInput: { file_path: path, old_string: 'a', new_string: 'b' } })
/**
 * Names the file that the last case edits. There, `other` edits it before the plan is known and
 * gets no `plan` key, while `edit` comes later and gets one. Once `edit` has completed, a further
 * update of it has the key no more. `late` loses it when the turn closes before its update.
 */
const planFile = { kind: 'switch_mode', rawInput: { plan: '…', planFilePath: '/plan.md' } }

describe('descriptors', () => {
  // The number in front is the cut; a turn begins at 2. In the first log, `a` gets 1, `b`
  // continues the same message and gets 0, and `c` has another message id and gets 1. `d` shares
  // that id but still gets 1, because the turn was completed in between. In the second log,
  // injected context alone gets 0, and the turn begins at the visible `hi`. In the subagent's log,
  // `b` and `c` stay at 0 although the subagent's text and step come between them.
  test.each<{ name: string; log: SessionUpdate[]; expected: string[] }>([
    {
      name: 'a prompt through the queue, its echo and the reply',
      log: [
        { type: 'prompt_queued', promptId: 'p' },
        { type: 'prompts_held', promptIds: ['p', 'q'], detail: { message: '' } },
        { type: 'user_prompt', promptId: 'p', text: 'hi', approvesPlan: true },
        text('hi'),
        says('a'),
        says('b'),
        says('c', 'next'),
        { type: 'turn_complete', stopReason: 'end_turn' },
        says('d', 'next'),
        { type: 'turn_complete', stopReason: 'refusal' },
        { type: 'turn_closed', scope: 'process', outcome: 'failed' },
      ],
      expected: [
        '0 q:p',
        '0 q:p q:q',
        '2 q:p approve',
        '0',
        '1',
        '0',
        '1',
        '0 close:complete',
        '1',
        '0 close:turn',
        '0 close:process',
      ],
    },
    {
      name: 'a replayed user message begins a turn where it first shows',
      log: [
        text(injectContextBlock('<task-context></task-context>', '').text),
        text('\n\nhi'),
        text(' there'),
        image,
        says('a'),
        image,
        text('x'),
      ],
      expected: ['0', '2', '0', '0', '1', '2', '2'],
    },
    {
      name: 'requests belong to their tool call',
      log: [
        { type: 'permission_request', requestId: 'r', toolCall: { toolCallId: 't' }, options: [] },
        { type: 'permission_resolved', requestId: 'r' },
        { type: 'elicitation_request', requestId: 'e', message: '' },
        tool('plan', { _meta: planReviewMeta({ requestId: 'p' }) }),
        toolUpdate('plan', { _meta: planReviewMeta({ requestId: 'p', outcome: 'accepted' }) }),
      ],
      expected: ['1 req:r tc:t', '0 req:r', '1 req:e', '1 req:p tc:plan', '0 req:p tc:plan'],
    },
    {
      name: "a subagent's steps and text belong to its card, and do not break up the reply",
      log: [
        says('a'),
        says('x', 'sub', 'card'),
        says('b'),
        tool('step', { _meta: { orvane: { parentToolCallId: 'card' } } }),
        says('c'),
        {
          type: 'user_prompt',
          text: 'hi',
          origin: { kind: 'subagent', action: 'message', toolCallId: 'card', name: '' },
        },
      ],
      expected: ['1', '1 p:card', '0', '1 tc:step p:card', '0', '2 p:card'],
    },
    {
      name: 'the calls of one thread share a key',
      log: [tool('t', { rawInput: { agentThreadId: 'th', agentPath: '/p', activityKind: 'started' } })],
      expected: ['1 tc:t cx:th'],
    },
    {
      name: 'the plan is followed into its file until the turn ends',
      log: [
        tool('other', editOf('/plan.md')),
        tool('plan', planFile),
        toolUpdate('plan', { status: 'completed' }),
        tool('edit', editOf('/plan.md')),
        tool('code', editOf('/code.ts')),
        toolUpdate('edit', { status: 'completed' }),
        toolUpdate('edit'),
        tool('late', editOf('/plan.md')),
        { type: 'turn_closed', scope: 'turn', outcome: 'interrupted' },
        toolUpdate('late', { status: 'completed' }),
      ],
      expected: [
        '1 tc:other',
        '1 tc:plan plan',
        '0 tc:plan plan',
        '1 tc:edit plan',
        '1 tc:code',
        '0 tc:edit plan',
        '0 tc:edit',
        '1 tc:late plan',
        '0 close:turn',
        '0 tc:late',
      ],
    },
  ])('$name', ({ log, expected }) => {
    // Compares the complete list, so an entry with a missing or additional key fails the case as
    // well.
    expect(describeLog(log)).toEqual(expected)
  })
})
