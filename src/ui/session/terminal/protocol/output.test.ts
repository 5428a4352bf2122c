/*
 * Checks that terminal output reaches a widget in order, without repeats and within a buffer
 * limit. The sequencer tests feed in frames and a replay, then play the widget themselves by
 * calling the stored `parsed` callbacks, because later output waits until the write before it is
 * parsed. The last test compares plain strings and needs no sequencer.
 */
import { expect, test } from 'vitest'
import type { TerminalReplay } from '#common/terminal/views.ts'
import { withoutOverlap } from './legacy-attach.ts'
import { TerminalOutputSequencer } from './output-sequencer.ts'

const place = { terminalId: 't', incarnation: 'i', epoch: 'e' }
/**
 * The default data of a one-digit frame is two characters long, which the overflow test counts on.
 */
const frame = (seq: number, data = `${seq} `, where = place) => ({ ...where, fromSeq: seq, throughSeq: seq, data })
const replay = (throughSeq: number, fields: Partial<TerminalReplay> = {}): TerminalReplay => ({
  ...frame(throughSeq, 'before '),
  restorePrefix: '',
  reset: false,
  truncated: false,
  cols: 80,
  rows: 24,
  ...fields,
})

function openSequencer(maxBufferedBytes = 100) {
  const written: string[] = []
  // Index n belongs to `written[n]`; calling it releases what has waited behind that write.
  const parsed: (() => void)[] = []
  const failures: string[] = []
  const sequencer = new TerminalOutputSequencer('t', maxBufferedBytes, {
    snapshot(_replay, text, done) {
      written.push(text)
      parsed.push(done)
    },
    live(data, done) {
      written.push(data)
      parsed.push(done)
    },
    failed: (reason) => failures.push(reason),
  })
  return { sequencer, written, parsed, failures }
}

test('output that came before the replay follows it, and nothing is written twice', () => {
  const { sequencer, written, parsed, failures } = openSequencer()
  for (const seq of [2, 3, 4]) sequencer.receive(frame(seq))
  sequencer.receive(frame(4, 'elsewhere', { ...place, terminalId: 'other' }))
  // The replay reaches 2, so the held frame 2 is dropped, while 3 and 4 join the replay in a
  // single write.
  sequencer.accept(replay(2, { reset: true }))
  sequencer.receive(frame(4))
  sequencer.receive(frame(5, '5 ', { ...place, epoch: 'next' }))
  parsed[0]!()
  expect(written).toEqual(['\x1bcbefore 3 4 ', '5 '])
  expect([sequencer.cursor, failures]).toEqual([{ incarnation: 'i', epoch: 'next', throughSeq: 5 }, []])
})

test('it ends with a gap, and goes on from what the widget was given', () => {
  const { sequencer, parsed, failures } = openSequencer()
  sequencer.accept(replay(1))
  parsed[0]!()
  // Frame 4 reveals that 3 is missing. Frame 5 adds no second failure, and the cursor stays at 2.
  for (const seq of [2, 4, 5]) sequencer.receive(frame(seq))
  expect([failures, sequencer.cursor?.throughSeq]).toEqual([['gap'], 2])
})

test('a slow widget gets output piece by piece, and none of what waits once that is too much', () => {
  const { sequencer, written, parsed, failures } = openSequencer(8)
  sequencer.accept(replay(1))
  // These 19 characters exceed the limit of 8, yet are accepted because nothing else is waiting.
  sequencer.receive(frame(2, 'much more than that'))
  expect([written, sequencer.cursor?.throughSeq]).toEqual([['before '], 1])
  parsed[0]!()
  for (const seq of [3, 4]) sequencer.receive(frame(seq))
  parsed[1]!()
  expect([written.slice(1), sequencer.cursor?.throughSeq]).toEqual([['much more than that', '3 4 '], 4])
  // Four frames of two characters fill the limit of 8 exactly; frame 9 would make it 10.
  for (const seq of [5, 6, 7, 8]) sequencer.receive(frame(seq))
  expect(failures).toEqual([])
  sequencer.receive(frame(9))
  parsed[2]!()
  expect([failures, written.length, sequencer.cursor?.throughSeq]).toEqual([['overflow'], 3, 4])
})

// The longest end of the first text that also begins the second is removed, once: 'aaab' and
// 'aab!' share 'aab', which leaves '!'.
test.each([
  ['one two', 'two three', ' three'],
  ['one two', 'three', 'three'],
  ['one two', 'one two', ''],
  ['aaab', 'aab!', '!'],
  ['ab', 'abab', 'ab'],
  ['', 'new', 'new'],
  ['old', '', ''],
])('after %j, %j brings %j', (text, next, rest) => {
  expect(withoutOverlap(text, next)).toBe(rest)
})
