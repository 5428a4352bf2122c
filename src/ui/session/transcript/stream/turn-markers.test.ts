/*
 * Checks which prompt and replies latestTurnMarkers picks and which prompts get a time, and then
 * what replyProgressOf reports when one more update is folded into a stream.
 */
import { expect, test } from 'vitest'
import type { TranscriptEntry } from './entries.ts'
import { replyProgressOf } from '#ui/session/uncalled/transcript-parts.tsx'
import { call, fold, inside, numbered, say } from './testing/test-updates.ts'
import { latestTurnMarkers } from './turn-markers.ts'

const row = (type: 'user' | 'assistant' | 'thought', id: string, time?: string, members = {}) =>
  ({ type, id, sessionId: 's', ...(time && { timestamp: `2026-03-01T${time}Z` }), ...members }) as TranscriptEntry

/**
 * Only u1 and u4 get a time: u1 is the first, and u4 comes 35 minutes after a2. The subagent's row
 * at 12:00 must not count, or u4 would seem to come before it. Without a time, u3 gets no divider
 * and leaves the last time as it was.
 */
const rows = [
  row('user', 'u1', '10:00'),
  row('assistant', 'a1', '10:50'),
  row('user', 'u2', '11:00'),
  row('user', 'u3'),
  row('assistant', 'a2', '11:05'),
  row('thought', 't', '11:06'),
  row('assistant', 'sub', '12:00', { parentToolCallId: 'x' }),
  row('user', 'u4', '11:40'),
  row('assistant', 'a3'),
]

test.each([
  { name: 'at rest', rows, flags: { turnActive: false, continuing: true }, latest: ['u4', 'a3', 'a3'] },
  { name: 'at work', rows, flags: { turnActive: true, continuing: true }, latest: ['u4', null, 'a3'] },
  {
    name: 'after a thought',
    rows: rows.slice(0, 6),
    flags: { turnActive: true, continuing: true },
    latest: ['u3', null, null],
  },
  { name: 'without more to come', rows, flags: { turnActive: false, continuing: false }, latest: ['u4', 'a3', null] },
])('the latest messages of a session $name', ({ rows: given, flags, latest }) => {
  const markers = latestTurnMarkers(given, flags)
  expect([markers.latestUserId, markers.latestAssistantId, markers.continuedAssistantId]).toEqual(latest)
  // The first six rows end before u4, so only u1 is left there.
  expect([...markers.dividerIds]).toEqual(given.length > 6 ? ['u1', 'u4'] : ['u1'])
})

test('a reply is followed word by word, the agent’s own and a subagent’s', () => {
  const progress = (before: Parameters<typeof fold>[0], update: Parameters<typeof fold>[0][number]) => {
    const previous = fold(before)
    // The entry gets the number that fold gives the same update, so the entry and the two states
    // agree.
    const [entry] = numbered([update], previous.lastSeq + 1)
    const { id, shown } = replyProgressOf(previous, fold([update], previous), entry!) ?? {}
    return id && [id, shown]
  }
  expect(progress([say('One')], say(' two'))).toEqual(['ast-1', [{ type: 'text', text: 'One two' }]])
  expect(progress([say('One', 's', inside('x'))], say(' two', 's', inside('x')))?.[0]).toBe('ast-1')
  expect(progress([say('One')], call('a'))).toBeUndefined()
  // Text after a tool call does not continue the earlier reply.
  expect(progress([say('One'), call('a')], say('Two'))).toBeUndefined()
})
