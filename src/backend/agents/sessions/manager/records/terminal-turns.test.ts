/*
 * Runs a take-over of a six-turn transcript that breaks off after two pieces, then two more at the
 * same time, and checks that the log ends up with each prompt once and in order. A faked clock
 * sets the size of the pieces, and a wrapped transaction stands in for the kill.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { SequencedUpdate } from '#common/session/stream.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { noTranscriptFiles } from '../testing/quiet-ports.ts'
import { openTestManager } from '../testing/test-manager.ts'
import { takeOverTerminalTurns } from './terminal-turns.ts'

test.each([
  { name: 'said outside of Orvane', wasInTerminal: false },
  { name: 'of a session in a terminal', wasInTerminal: true },
])('a long conversation $name is stored in pieces, and whole after a kill in between', async ({ wasInTerminal }) => {
  const turn = (text: string): SessionUpdate[] => [
    { type: 'user_prompt', text },
    { type: 'session_update', update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } } },
    { type: 'turn_complete', stopReason: 'end_turn' },
  ]
  const turns = Array.from({ length: 6 }, (_, each) => `turn ${each}`)
  // Three entries a turn, a second apart: the prompt of turn 1 has seq 3 and the time 1e12 + 3000.
  // Each prompt is thus later than the entry before it, which a piece needs to end there.
  const log = turns
    .flatMap(turn)
    .map((update, seq): SequencedUpdate => ({ seq, update, at: new Date(1e12 + seq * 1000).toISOString() }))
  const readWhole = async () => ({ epoch: 'file', log, transcriptStatus: 'ok', transcriptTruncated: false })
  const transcripts = { ...noTranscriptFiles, locate: async () => '/no/file.jsonl', readWhole }
  const { context, db } = openTestManager({ adapter: { externalTranscripts: {} }, options: { transcripts } })
  const at = new Date(1e12 - 1000).toISOString()
  const strategy = wasInTerminal ? 'terminal' : 'acp'
  db.saveSessionMetadata({
    id: 's',
    adapterId: 'scripted',
    resumeHandle: 'c',
    createdAt: at,
    lastActiveAt: at,
    strategy,
  })
  const takeOver = () => takeOverTerminalTurns(context, db.getSessionMetadata('s')!, { outside: true })

  // Each turn takes longer than a piece may.
  let now = 0
  // Every reading is 1000 ms after the last, far beyond the 10 ms of a slice, so each piece ends
  // at the next prompt and holds one turn.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 1000))
  onTestFinished(() => clock.mockRestore())
  const { transaction } = db
  let pieces = 0
  // The third piece fails before it writes anything. The take-over catches that and logs it, so
  // the call below still resolves.
  const cutOff = vi.spyOn(db, 'transaction').mockImplementation((write) => {
    if (++pieces > 2) throw new Error('killed')
    return transaction.call(db, write)
  })
  const promptsIn = () =>
    db.getSessionUpdates('s').flatMap(({ update }) => (update.type === 'user_prompt' ? update.text : []))
  await takeOver()
  expect(promptsIn()).toEqual(turns.slice(0, 2))
  cutOff.mockRestore()
  // Each piece looks up the end of the log inside its own transaction, so neither run adds again
  // what the other has stored.
  await Promise.all([takeOver(), takeOver()])
  expect(promptsIn()).toEqual(turns)
})
