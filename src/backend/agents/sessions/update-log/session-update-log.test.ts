/*
 * Drives the session update log with fake timers and checks what it emits, when, and under which
 * number. The fake clock moves the log's flush timer and `performance.now()` together, so a burst
 * of text can be traced to the millisecond. `startLog` records what the log's callback receives,
 * while `snapshot()` shows what the log keeps, including seeded entries that the callback never
 * sees.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SessionUpdate } from '#common/session/updates.ts'
import { createSessionUpdateLog, maxGatheredLength, type UpdateStamp } from './session-update-log.ts'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

const chunk = (text: string, more: object = {}, sessionUpdate = 'agent_message_chunk') =>
  ({ type: 'session_update', update: { sessionUpdate, content: { type: 'text', text, ...more } } }) as SessionUpdate
const toolCall = {
  type: 'session_update',
  update: { sessionUpdate: 'tool_call', toolCallId: 't', title: 'Read' },
} as SessionUpdate

/**
 * `emitted` holds the text of an update, or its kind when it has no content, as with a tool call.
 */
function startLog(options?: { durable?: boolean }) {
  const emitted: [shown: string, at: string][] = []
  const stamps: UpdateStamp[] = []
  const log = createSessionUpdateLog(
    'e1',
    (update, stamp) => {
      const { sessionUpdate, content } = (update as { update: { sessionUpdate: string; content?: { text: string } } })
        .update
      emitted.push([content?.text ?? sessionUpdate, stamp.at])
      stamps.push(stamp)
    },
    options,
  )
  return { log, emitted, stamps }
}

test('text shows at once after a pause, and then at most every 40 ms', () => {
  const { log, emitted, stamps } = startLog()
  log.emit(chunk('a'), '1')
  vi.advanceTimersByTime(5)
  log.emit(chunk('b'), '2')
  vi.advanceTimersByTime(5)
  log.emit(chunk('c'), '3')
  // The timer started with `b` at 5 ms and `c` doesn't restart it, so it is due at 45 ms; this
  // stops at 44.
  vi.advanceTimersByTime(34)
  expect(emitted).toEqual([['a', '1']])
  vi.advanceTimersByTime(1)
  expect(emitted).toEqual([
    ['a', '1'],
    ['bc', '2'],
  ])
  vi.advanceTimersByTime(40)
  // The flush at 45 ms counts as the last text. At 85 ms the 40 ms are just over, so `d` needs no
  // timer.
  log.emit(chunk('d'), '4')
  expect(emitted.at(-1)).toEqual(['d', '4'])
  expect(stamps.map(({ epoch, seq }) => [epoch, seq])).toEqual([
    ['e1', 1],
    ['e1', 2],
    ['e1', 3],
  ])
})

// No time passes here: the third update itself has to push out the waiting `b`, and then go out
// without waiting too.
test.each<[string, SessionUpdate, string[]]>([
  ['a tool call', toolCall, ['a', 'b', 'tool_call']],
  ['another kind of text', chunk('x', {}, 'agent_thought_chunk'), ['a', 'b', 'x']],
  ['text with annotations', chunk('x', { annotations: {} }), ['a', 'b', 'x']],
])('%s never overtakes or joins gathered text', (_name, next, expected) => {
  const { log, emitted } = startLog()
  log.emit(chunk('a'), '1')
  log.emit(chunk('b'), '2')
  log.emit(next, '3')
  expect(emitted.map(([shown]) => shown)).toEqual(expected)
})

test('much text does not wait', () => {
  const { log, emitted } = startLog()
  log.emit(chunk('a'), '1')
  // One character short of the limit still waits; the next one fills it and goes out with no timer
  // run.
  log.emit(chunk('b'.repeat(maxGatheredLength - 1)), '2')
  expect(emitted).toHaveLength(1)
  log.emit(chunk('b'), '3')
  expect(emitted[1]![0]).toHaveLength(maxGatheredLength)
})

test('a continued log numbers on, until it is broken or ended', () => {
  const { log, emitted, stamps } = startLog({ durable: true })
  log.seed([{ update: chunk('old'), at: '0' }])
  log.emitVerbatim(chunk('joined'), '1')
  log.emitVerbatim(chunk('before'), '2')
  log.emit(chunk('a'), '3')
  log.emit(chunk('pending'), '4')
  // Taking the snapshot flushes `pending`, which becomes number 5 after one seeded, two verbatim
  // and one direct entry.
  expect(log.snapshot()).toMatchObject({ epoch: 'e1', lastSeq: 5, log: [{ seq: 1, at: '0' }, {}, {}, {}, { seq: 5 }] })
  // The seeded entry took number 1 without a callback, so the first stamp is 2.
  expect(stamps[0]!.seq).toBe(2)

  // The calls run in order: the first break changes the epoch, the second finds nothing durable
  // left to break.
  expect([log.isDurable(), log.breakDurableEpoch(), log.breakDurableEpoch(), log.isDurable()]).toEqual([
    true,
    true,
    false,
    false,
  ])
  expect(log.currentEpoch()).not.toBe('e1')

  // The snapshot's flush has just counted as text and the clock stands still, so both of these are
  // gathered, and `reset` must drop them.
  log.emit(chunk('lost'), '5')
  log.emit(chunk('lost'), '5')
  const count = emitted.length
  log.reset()
  log.emit(chunk('x'), '6')
  log.seed([{ update: chunk('x'), at: '6' }])
  // A flush timer that outlived the reset would emit here.
  vi.runAllTimers()
  expect(emitted).toHaveLength(count)
  expect(log.snapshot()).toMatchObject({ lastSeq: 0, log: [] })
})

test('tool responses are not kept in full', () => {
  const { log } = startLog()
  const _meta = { claudeCode: { toolResponse: { stdout: 'x', backgroundTaskId: 'b1' } } }
  const update = { sessionUpdate: 'tool_call_update', toolCallId: 't', _meta } as const
  log.emit({ type: 'session_update', update }, '1')
  const kept = { ...update, _meta: { claudeCode: { toolResponse: { backgroundTaskId: 'b1' } } } }
  expect(log.snapshot().log[0]!.update).toEqual({ type: 'session_update', update: kept })
})
