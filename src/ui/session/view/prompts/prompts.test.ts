/*
 * Checks the logic behind prompts without rendering: stepping between them, announcing what
 * happens to queued ones, and timing the silence of a new agent. The cases call the plain
 * functions beneath the hooks, with rows, snapshots and times made up here.
 */
import { expect, test } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import type { TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'
import type { QueuedPrompt } from '#ui/session/transcript/stream/stream-state.ts'
import { anchorAtViewport, stepAnchor } from './prompt-anchors.ts'
import { queueAnnouncementKeys } from './queue-announcements.ts'
import { launchPhaseAt, sessionLaunchFacts } from './use-launch-phase.ts'

const anchors = [{ rowIndex: 0 }, { rowIndex: 10 }, { rowIndex: 20 }]

test.each([
  { name: 'from an answer back to its own prompt', start: 14, step: -1, expected: 1 },
  { name: 'from a prompt to the one before', start: 10, step: -1, expected: 0 },
  { name: 'to the next prompt', start: 14, step: 1, expected: 2 },
  { name: 'nowhere after the last one', start: 25, step: 1, expected: null },
] as const)('a step goes $name', ({ start, step, expected }) => {
  const range = { start, end: start + 3 }
  // With row 14 at the top the active prompt is 1, at row 10. It lies above the view, so a step
  // back returns to it; from row 10 itself the step reaches 0. From row 25, index 3 doesn't exist
  // and the result is null.
  expect(stepAnchor(anchors, anchorAtViewport(anchors, range), step, range)).toBe(expected)
})

const queued = (promptId: string, more: Partial<QueuedPrompt> = {}): QueuedPrompt => ({ promptId, ...more })
const sent = (promptId: string, steered: boolean): TranscriptEntry => ({
  type: 'user',
  id: promptId,
  sessionId: 's',
  content: '',
  promptId,
  steered,
})

test('what becomes of queued prompts is told once, as soon as it is known', () => {
  const told: string[][] = []
  let snapshot: Parameters<typeof queueAnnouncementKeys>[0]
  // Each call passes on the snapshot of the one before, as the hook does between renders, so the
  // order of the calls matters.
  const look = (queue: QueuedPrompt[], entries: TranscriptEntry[]) => {
    const answer = queueAnnouncementKeys(snapshot, queue, entries)
    ;({ snapshot } = answer)
    told.push([...answer.keys])
  }
  const after = queued('later', { waitsForTurnEnd: true })
  look([queued('one')], [])
  look([queued('one'), queued('two'), after], [])
  look([queued('one'), queued('two'), after], [])
  // They have left the queue, and their rows come a little later.
  look([after], [])
  // Two prompts arrive as steered, yet the keys form a set and the message is told once.
  look([after], [sent('one', true), sent('two', true)])
  look([], [sent('one', true), sent('two', true), sent('later', false)])
  expect(told).toEqual([[], ['chat.announce.afterTurn'], [], [], ['chat.announce.steered'], []])
})

test('only a new session whose agent has said nothing yet lets its person wait', () => {
  const session = { state: 'spawning', createdAt: '2026-03-01T12:00:00Z' } as SessionRecord
  const facts = sessionLaunchFacts(session, [sent('p', false)], false)!
  // Counted from the facts' own start: 10 seconds pass the first deadline of 8, and 60 pass the
  // second of 45 too.
  const after = (seconds: number) => launchPhaseAt(facts, facts.since + seconds * 1000)
  expect([after(1), after(10), after(60)]).toEqual(['starting', 'still-waiting', 'gave-up'])
  expect(sessionLaunchFacts(session, [], true)).toBeNull()
  // Null entries mean that the transcript isn't known yet, unlike the empty list, which counts as
  // silence.
  expect(sessionLaunchFacts(session, null, false)).toBeNull()
  expect(sessionLaunchFacts({ ...session, state: 'idle' }, [], false)).toBeNull()
  expect(sessionLaunchFacts({ ...session, lastState: 'idle' }, [], false)).toBeNull()
})
