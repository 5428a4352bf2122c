/*
 * Compares reading the latest page of a very long session with reading that of a short one, and
 * the first read after a start with a read of the whole history. One back end fills both sessions
 * and shuts down, then a second one opens the same folder and does the timed reads. The first of
 * these is meant to meet a back end that has read nothing yet, so it has to come before the
 * others.
 */
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import { openScratchBackend } from '#test/kit/backend.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import type { Bench } from './bench.ts'

const lengths = { long: 50_000, short: 500 }
const rounds = 60
/** How much pages ask for at once. Both histories are longer. */
const budgetBytes = 512 * 1024

/** How long a session has run must not show when somebody opens it. */
const bench: Bench = async () => {
  using folder = temporaryFolder()
  const open = () => openScratchBackend(folder.path, createRecordingLogger().logger)

  const before = open()
  for (const [id, rows] of Object.entries(lengths)) fill(before, id, rows)
  await before.agent.getSessionHistory('long', undefined, { budgetBytes })
  await before.shutdown()

  const root = open()
  try {
    const first = await timeRead(root, 'long', budgetBytes)
    const whole = await timeRead(root, 'long')
    const spent = { long: 0, short: 0 }
    // Rounds -10 to -1 are run and dropped. The 60 that follow add a sixtieth of their time, so
    // `spent` ends up as a mean in milliseconds.
    for (let round = -10; round < rounds; round++) {
      for (const id of ['long', 'short'] as const) {
        const ms = await timeRead(root, id, budgetBytes)
        // The first rounds only warm up.
        if (round >= 0) spent[id] += ms / rounds
      }
    }
    return [
      {
        what: 'the latest page of a history of 50,000 rows, against that of one of 500',
        ours: spent.long,
        yardstick: spent.short,
        unit: 'ms',
        wanted: { atMost: 2 },
      },
      {
        what: 'the first page that is read of it after a start, against all of it',
        ours: first,
        yardstick: whole,
        unit: 'ms',
        wanted: { atMost: 0.5 },
      },
    ]
  } finally {
    await root.shutdown()
  }
}

export default bench

async function timeRead({ agent }: BackendRoot, id: string, budget?: number): Promise<number> {
  const started = performance.now()
  await agent.getSessionHistory(id, undefined, { budgetBytes: budget })
  return performance.now() - started
}

/**
 * Writes exactly `rows` updates in one transaction. A turn has 2 + 8 × 3 + 1 = 27 updates, so 500
 * rows are 18 full turns, 486 updates, and the first 14 of the next. `count` still runs on to 513,
 * which ends the outer loop.
 */
function fill({ db }: BackendRoot, id: string, rows: number): void {
  const at = new Date().toISOString()
  db.saveSessionMetadata({ id, adapterId: 'agent', createdAt: at, lastActiveAt: at })
  db.transaction(() => {
    let count = 0
    for (let turn = 0; count < rows; turn++) {
      for (const update of turnOf(turn)) if (count++ < rows) db.appendSessionUpdate(id, update, at)
    }
  })
}

const agent = (update: object): SessionUpdate => ({ type: 'session_update', update: update as AcpSessionUpdate })

function turnOf(turn: number): SessionUpdate[] {
  // About 2 KB, and a turn carries it 16 times. The 18 full turns of the short history thus hold
  // some 570,000 characters, more than the 524,288 bytes of a page, so both sessions can fill one.
  const text = `Line ${turn} of what somebody said or a tool has found\n`.repeat(40)
  const steps = Array.from({ length: 8 }, (_, step) => {
    const toolCallId = `${turn}-${step}`
    const content = [{ type: 'content', content: { type: 'text', text } }]
    return [
      agent({ sessionUpdate: 'tool_call', toolCallId, title: 'Read a file', status: 'pending' }),
      agent({ sessionUpdate: 'tool_call_update', toolCallId, status: 'completed', content }),
      agent({ sessionUpdate: 'agent_message_chunk', messageId: toolCallId, content: { type: 'text', text } }),
    ]
  })
  const promptId = `${turn}`
  return [
    { type: 'prompt_queued', promptId },
    { type: 'user_prompt', promptId, text: 'Go on' },
    ...steps.flat(),
    { type: 'turn_complete', stopReason: 'end_turn' },
  ]
}
