/*
 * Measures what it costs to apply one stream frame to a long transcript and to a short one, for
 * words and for tool output. `measure` builds the two transcripts and sends both in turn through
 * `follow`, which applies a frame and then derives the shown rows, so both steps are in the time.
 * The state goes from round to round, so the transcripts keep what earlier rounds added.
 */
import type { SessionUpdate } from '#common/session/updates.ts'
import { applySessionStreamFrame } from '#ui/session/transcript/stream/apply-frame.ts'
import { steadyRows } from '#ui/session/transcript/stream/shown-rows.ts'
import type { SessionStreamState } from '#ui/session/transcript/stream/stream-state.ts'
import { call, end, fold, news, numbered, prompt, say } from '#ui/session/transcript/stream/testing/test-updates.ts'
import type { Bench } from './bench.ts'

const rounds = 20
const framesPerRound = 500

/** What a frame costs a page must not depend on how much the session has said before. */
const bench: Bench = async () => {
  const words = measure(50_000, () => say(' and a few more words'))
  const output = measure(5000, () => news('running', { _meta: { terminal_output_delta: { data: 'one more line\n' } } }))
  const growth = (what: string, { long, short }: ReturnType<typeof measure>, atMost: number) => ({
    what,
    ours: long,
    yardstick: short,
    unit: 'µs/frame',
    wanted: { atMost },
  })
  return [
    growth('streamed words in a transcript of 50,000 rows, against one of 50', words, 2),
    growth('output of a tool call in a transcript of 5,000 rows, against one of 50', output, 4),
  ]
}

export default bench

/** Gives a long and a short transcript the same frames, in turns so that a busy machine slows both. */
function measure(rows: number, next: () => SessionUpdate) {
  const transcripts = { long: transcriptOf(rows), short: transcriptOf(50) }
  const spent = { long: 0, short: 0 }
  for (let round = -5; round < rounds; round++) {
    for (const which of ['long', 'short'] as const) {
      const started = performance.now()
      transcripts[which] = follow(transcripts[which], next)
      // The first rounds only warm up.
      if (round >= 0) spent[which] += performance.now() - started
    }
  }
  // Spreads the time over 20 × 500 = 10,000 counted frames and turns it into microseconds: 30 ms
  // in total is 3 µs a frame.
  const perFrame = (ms: number) => (ms * 1000) / (rounds * framesPerRound)
  return { long: perFrame(spent.long), short: perFrame(spent.short) }
}

/**
 * Counts three rows to a turn. `Array.from` cuts the length to a whole number, so 50 rows give 16
 * turns. The call at the end is left running, because the output frames are news of it, and the
 * epoch has to be the one that `follow` puts in its frames.
 */
function transcriptOf(rows: number): SessionStreamState {
  const turn = (count: number) => [prompt(`${count}`), call(`${count}`, { status: 'completed' }), say('Done'), end()]
  const turns = Array.from({ length: rows / 3 }, (_, count) => turn(count)).flat()
  return { ...fold([...turns, call('running')]), epoch: 'log' }
}

function follow(stream: SessionStreamState, next: () => SessionUpdate): SessionStreamState {
  let state = stream
  for (let count = 0; count < framesPerRound; count++) {
    // If a frame isn't applied, the state stays as it was and the next frame gets the same number
    // again.
    const [entry] = numbered([next()], state.lastSeq + 1)
    const applied = applySessionStreamFrame(state, { sessionId: 'session', epoch: 'log', ...entry! })
    if (applied.kind === 'applied') ({ state } = applied)
    steadyRows(state)
  }
  return state
}
