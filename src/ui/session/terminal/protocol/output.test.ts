import { expect, test } from 'vitest'
import type { TerminalReplay } from '#common/terminal/views.ts'
import { withoutOverlap } from './legacy-attach.ts'
import { TerminalOutputSequencer } from './output-sequencer.ts'

const place = { terminalId: 't', incarnation: 'i', epoch: 'e' }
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
  const parsed: (() => void)[] = []
  const failures: string[] = []
  const sequencer = new TerminalOutputSequencer('t', maxBufferedBytes, {
    snapshot: (_replay, text) => written.push(text),
    live(data, done) {
      written.push(data)
      parsed.push(done)
    },
    failed: (reason) => failures.push(reason),
  })
  return { sequencer, written, parsed, failures }
}

test('output that came before the replay follows it, and nothing is written twice', () => {
  const { sequencer, written, failures } = openSequencer()
  for (const seq of [2, 3, 4]) sequencer.receive(frame(seq))
  sequencer.receive(frame(4, 'elsewhere', { ...place, terminalId: 'other' }))
  sequencer.accept(replay(2, { reset: true }))
  sequencer.receive(frame(4))
  sequencer.receive(frame(5, '5 ', { ...place, epoch: 'next' }))
  expect(written).toEqual(['\x1bcbefore 3 4 ', '5 '])
  expect([sequencer.cursor, failures]).toEqual([{ incarnation: 'i', epoch: 'next', throughSeq: 5 }, []])
})

test('it ends with a gap, and when the widget is too far behind, and tells how far it came', () => {
  const gap = openSequencer()
  gap.sequencer.accept(replay(1))
  for (const seq of [2, 4, 5]) gap.sequencer.receive(frame(seq))
  expect([gap.failures, gap.sequencer.cursor?.throughSeq]).toEqual([['gap'], 2])

  const slow = openSequencer(5)
  slow.sequencer.accept(replay(1))
  slow.sequencer.receive(frame(2, 'much more than that'))
  slow.parsed[0]!()
  slow.sequencer.receive(frame(3, 'abc'))
  slow.sequencer.receive(frame(4, 'def'))
  expect([slow.failures, slow.sequencer.cursor?.throughSeq]).toEqual([['overflow'], 3])
})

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
