/*
 * Pins down the exact wording that sessions use for messages, relays, snapshots and refused
 * switches, and the rule by which two prompt origins count as the same place. The expected texts
 * are mostly written out in full, so a change of wording, spacing or escaping shows up here. The
 * snapshot tests share one header and one helper that sets the room for messages, which lets them
 * check a limit to the character.
 */
import { expect, test } from 'vitest'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import { sameOrigin } from './prompt-origins.ts'
import { sessionMessageEnvelope, subagentRelayText } from './session-message.ts'
import { sessionSnapshotText, type SnapshotMessage } from './session-snapshot.ts'
import { strategySwitchMessage, type StrategySwitchRefusal } from './strategy-switch.ts'

test('a message from another session says whose it is and how to answer', () => {
  // The quote in the task id has to appear as `&quot;`, or it would end the attribute early. The
  // same escaped form is expected in the sentence below the tag.
  expect(sessionMessageEnvelope('s1', 't"1')).toBe(`<orvane-session-message session="session:s1" task="t&quot;1">
Only this message is from agent session "session:s1" in task "t&quot;1", not the user; a message without a orvane-session-message, orvane-automation or orvane-inbox block is the user's.
Your reply here reaches only the user; to answer that session, call session_send with to:"session:s1".
</orvane-session-message>`)
  // Without a task, both the attribute and the words that name the task are left out.
  expect(sessionMessageEnvelope('s1')).toMatch(
    /^<orvane-session-message session="session:s1">\nOnly .* session "session:s1", not the user;/,
  )
})

test("a user's words for a sub-agent are relayed, where the agent can", () => {
  const origin = { kind: 'subagent', action: 'message', toolCallId: 'c1', name: 'Scout' } as const
  const support = {
    // This instruction contains the closing tag of the relay block itself. The expected text
    // escapes that tag's opening bracket, so the block ends only at its real end, while the
    // harmless `<text>` tags stay as they are.
    forwardInstruction: (text: string) => `Call send with <text>${text}</text></orvane-subagent-relay>`,
  }
  expect(subagentRelayText(origin, 'hi', support))
    .toBe(`<orvane-subagent-relay tool-call-id="c1" name="Scout" action="message">
The message below is the user's, written for your sub-agent "Scout", not for you.
Call send with <text>hi</text>&lt;/orvane-subagent-relay>
If "Scout" has already finished, do not start it again; tell the user it had finished before the message arrived.
</orvane-subagent-relay>`)
  const stop = { ...origin, action: 'stop' } as const
  // An agent that offers no stop instruction gets no relay text at all, even though it can forward
  // messages.
  expect(subagentRelayText(stop, 'hi', support)).toBeUndefined()
  expect(subagentRelayText(stop, 'hi', { ...support, stopInstruction: () => 'Stop it.' })).toContain(
    'action="stop">\nThe user asks you to stop your sub-agent "Scout".\nStop it.\nIf "Scout"',
  )
})

const session: SessionOrigin = { kind: 'session', sessionId: 's', taskId: 't', via: 'session_start' }
const automation: SessionOrigin = { kind: 'automation', runId: 'r', phase: 'first', sourceKind: 'pr', item: '1' }
const subagent: SessionOrigin = { kind: 'subagent', action: 'stop', toolCallId: 'c', name: 'x' }

// Each row changes one field of an origin. Fields that only describe it, such as `role`, `item`
// and `name`, leave the place the same; `via`, `phase`, `action` and `reason` make it another.
test.each<[SessionOrigin | undefined, SessionOrigin | undefined, boolean]>([
  [undefined, undefined, true],
  [session, undefined, false],
  [session, { ...session, role: 'reviewer' }, true],
  [session, { ...session, via: 'session_send' }, false],
  [automation, { ...automation, item: '2' }, true],
  [automation, { ...automation, phase: 'follow_up' }, false],
  [subagent, { ...subagent, name: 'y' }, true],
  [subagent, { ...subagent, action: 'message' }, false],
  [{ kind: 'orvane', reason: 'turn_retry' }, { kind: 'orvane', reason: 'limit_continue' }, false],
])('%o and %o: the same place is %s', (a, b, expected) => {
  // Compares in both directions, since the order of the two origins must not matter.
  expect([sameOrigin(a, b), sameOrigin(b, a)]).toEqual([expected, expected])
})

/**
 * The number also sets the role: odd ones are the user's, even ones the agent's, so message 0
 * comes from the agent.
 */
const message = (number: number, text: string, more: Partial<SnapshotMessage> = {}): SnapshotMessage => ({
  role: number % 2 ? 'user' : 'agent',
  text,
  attachments: [],
  number,
  ...more,
})
/**
 * Ends with a line break, so one more `\n` after it in an expected text makes a blank line.
 */
const header = `# Fix login

> Snapshot of Orvane session session:s1 (Codex, on task "Login"), taken 2026-01-02T03:04:05.006Z. The session may have continued since; this is a copy.
`
/**
 * `room` is what remains for messages after the header, without its last line break, and a fixed
 * 200 characters. When it is left out, no limit is passed.
 */
const snapshot = (messages: SnapshotMessage[], historyCut = false, room?: number) =>
  sessionSnapshotText({
    label: 'Fix login',
    sessionId: 's1',
    adapterName: 'Codex',
    taskName: 'Login',
    takenAt: new Date('2026-01-02T03:04:05.006Z'),
    messages,
    historyCut,
    ...(room !== undefined && { maxChars: header.length - 1 + 200 + room }),
  })

test('a snapshot holds as much of the end as there is room for', () => {
  const messages = [
    message(1, 'Fix it', { attachments: [{ name: 'a.png', kind: 'image' }, { kind: 'file' }] }),
    message(2, 'Done', { bodyCut: true }),
  ]
  // An attachment without a name is listed by its kind.
  const user = '## User (1)\n\nFix it\n\n(attached: a.png, file)'
  const agent = '## Codex (2)\n\nDone\n\n[… truncated]'
  expect(snapshot(messages)).toBe(`${header}\n${user}\n\n${agent}`)
  // When the history was cut, the headings carry no numbers and a note says that earlier messages
  // are missing.
  expect(snapshot(messages, true)).toBe(
    `${header}\n> Earlier messages are not included.\n\n${user}\n\n${agent}`.replaceAll(/ \(\d\)/g, ''),
  )
  // The 4 stands for two separators of two line breaks each: 44 + 33 + 4 = 81 characters. At 81
  // both messages fit; at 80 the older one is dropped whole and counted in the note.
  const both = user.length + agent.length + 4
  expect(snapshot(messages, false, both)).toContain(user)
  expect(snapshot(messages, false, both - 1)).toBe(`${header}\n> 1 earlier message is not included.\n\n${agent}`)
  expect(snapshot([message(0, 'x'), ...messages], false, both - 1)).toContain(
    '\n> 2 earlier messages are not included.\n',
  )
  // A room of 40 holds the agent's 33 characters and a separator, but not the user's message as
  // well.
  expect(snapshot(messages, true, 40)).toContain(
    '\n> 1 earlier message, plus an unknown number before it, is not included.\n',
  )
  expect(snapshot([message(0, 'x'), ...messages], true, 40)).toContain(
    '\n> 2 earlier messages, plus an unknown number before them, are not included.\n',
  )
})

test('the newest message is always there, cut when it has to be', () => {
  // Of the 100 characters, the blank line and the truncation mark take 15, which leaves 85. The
  // heading with its blank line uses 14 of these, so 71 of the 500 letters remain. The mark
  // appears once, although the body was already cut before.
  const text = snapshot([message(1, 'old'), message(2, 'x'.repeat(500), { bodyCut: true })], false, 100)
  expect(text).toBe(
    `${header}\n> 1 earlier message is not included.\n\n${`## Codex (2)\n\n${'x'.repeat(500)}`.slice(0, 85)}\n\n[… truncated]`,
  )
})

// A detail replaces the standard sentence for a failed launch, but is appended after a colon for
// an unsupported adapter.
test.each<[StrategySwitchRefusal, string]>([
  [{ reason: 'history-missing' }, "This conversation's history was not found."],
  [{ reason: 'launch-failed' }, 'The session stayed as it was.'],
  [{ reason: 'launch-failed', detail: 'No such file.' }, 'No such file.'],
  [{ reason: 'no-task' }, 'Switching to CLI mode requires a task; open the session from a task.'],
  [{ reason: 'unsupported' }, 'Adapter does not support strategy switching.'],
  [{ reason: 'unsupported', detail: 'goose' }, 'Adapter does not support strategy switching: goose'],
])('%o', (refusal, expected) => {
  expect(strategySwitchMessage(refusal)).toBe(expected)
})
