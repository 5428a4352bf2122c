import { describe, expect, test } from 'vitest'
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import type { SequencedUpdate, SessionHistoryPage } from '#common/session/stream.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { planReviewMeta } from '#common/session/plan-review-mark.ts'
import { openTestManager, scripted } from '../test-manager.ts'

const at = '2026-01-01T00:00:00.000Z'
const agent = (update: object): SessionUpdate => ({ type: 'session_update', update: update as AcpSessionUpdate })
const prompt = (text: string, promptId?: string): SessionUpdate => ({ type: 'user_prompt', text, promptId })
const say = (text: string, messageId = text) =>
  agent({ sessionUpdate: 'agent_message_chunk', messageId, content: { type: 'text', text } })
const call = (toolCallId: string, status = 'completed', _meta?: object) =>
  agent({ sessionUpdate: 'tool_call', toolCallId, title: toolCallId, status, _meta })
const news = (toolCallId: string, status: string) => agent({ sessionUpdate: 'tool_call_update', toolCallId, status })
const inside = (parentToolCallId: string) => ({ orvane: { parentToolCallId } })
const ask = (requestId: string, toolCallId: string): SessionUpdate => ({
  type: 'permission_request',
  requestId,
  toolCall: { toolCallId },
  options: [],
})
const end: SessionUpdate = { type: 'turn_complete', stopReason: 'end_turn' }

/** A session whose log is stored and whose agent is gone. */
function openHistory(log: readonly SessionUpdate[]) {
  const { manager, context, db } = openTestManager()
  db.saveSessionMetadata({ id: 's', adapterId: scripted, createdAt: at, lastActiveAt: at, lastState: 'idle' })
  db.transaction(() => {
    for (const update of log) db.appendSessionUpdate('s', update, at)
  })
  const latest = (budgetBytes?: number) => manager.getSessionHistory('s', undefined, { budgetBytes })
  return { manager, context, db, latest, append: (update: SessionUpdate) => db.appendSessionUpdate('s', update, at) }
}

const seqs = (entries: readonly SequencedUpdate[] = []) => entries.map(({ seq }) => seq)

/** Turns of every kind, with some requests, subagents and queued prompts that stay open for long. */
function* longLog(rows: number): Generator<SessionUpdate> {
  yield ask('early', 'asks')
  yield { type: 'prompt_queued', promptId: 'waits' }
  for (let row = 2, turn = 0; row < rows; turn++) {
    const steps: SessionUpdate[] = [
      { type: 'prompt_queued', promptId: `p${turn}` },
      prompt(`Prompt ${turn}`, `p${turn}`),
      say(`Answer ${turn} `.repeat(turn % 40), `m${turn}`),
      call(`c${turn}`, 'in_progress'),
      call(`step${turn}`, 'completed', inside(`c${turn % 100}`)),
      ask(`r${turn}`, `c${turn}`),
      { type: 'permission_resolved', requestId: `r${turn}`, optionId: 'yes' },
      ...(turn % 7 === 0 ? [] : [news(`c${turn}`, 'completed')]),
      end,
    ]
    for (const step of steps) if (row++ < rows) yield step
  }
}

test('a log of 50,000 rows, read page by page in both directions, is the whole log', async () => {
  const rows = 50_000
  const budgetBytes = 64 * 1024
  const { manager, context, db, latest } = openHistory([...longLog(rows)])
  const whole = await latest()
  expect([whole.lastSeq, whole.updates.length]).toEqual([rows + 2, rows + 2])
  const { epoch } = whole
  if (!epoch) throw new Error('no epoch')

  const backwards = [await latest(budgetBytes)]
  for (let page = backwards[0]!; page.earlier; page = backwards.at(-1)!) {
    backwards.push(await manager.getSessionHistoryEarlier('s', { epoch, ...page.earlier, budgetBytes }))
  }
  expect(backwards.length).toBeGreaterThan(50)
  expect(backwards.toReversed().flatMap(({ updates }) => updates)).toEqual(whole.updates)

  const [{ rowId }] = db.getSessionUpdateIndex('s') as [{ rowId: number }]
  const forwards = [await manager.getSessionHistoryAround('s', { around: { rowId, logId: null }, budgetBytes })]
  for (let page = forwards[0]!; page.later; page = forwards.at(-1)!) {
    forwards.push(await manager.getSessionHistoryAround('s', { later: { epoch, ...page.later }, budgetBytes }))
  }
  expect(forwards.length).toBeGreaterThan(50)
  expect(forwards.flatMap(({ updates }) => updates)).toEqual(whole.updates)

  for (const { updates, closure = [], baseSeq = 0, turnsBefore } of backwards.filter((page) => page.earlier)) {
    expect(updates[0]!.update.type).toBe('user_prompt')
    expect(JSON.stringify(updates).length).toBeLessThan(budgetBytes + 1024)
    expect(seqs(closure)).toEqual(expect.arrayContaining([1, 2]))
    expect(turnsBefore).toBe(whole.updates.slice(0, baseSeq).filter(({ update }) => update.type === 'user_prompt').length)
  }
  expect(context.storedLogs.open('s').index.marks.size).toBeLessThan(10)
})
