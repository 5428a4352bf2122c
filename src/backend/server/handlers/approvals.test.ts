/*
 * Takes one session through the routes for its history and then through those for approvals. The
 * history is written straight into the database and read from its end backwards, around a single
 * update, and for a subagent. After that an executor is registered, an action is requested for the
 * same session, and the page approves it, which leaves a grant to revoke. The later steps need the
 * ids that the earlier ones made.
 */
import { expect, test, vi } from 'vitest'
import type { SessionHistoryPage } from '#common/session/stream.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { startTestServer } from '../testing/test-backend.ts'

const at = '2026-01-01T00:00:00.000Z'

test('a page reads a session’s history in pages, and decides what its agent asks for', async () => {
  const { root, signIn } = await startTestServer()
  const page = signIn()
  const ask = async <T>(path: string, body?: unknown): Promise<T> => {
    const answer = await page.request(path, { body })
    const text = await answer.text()
    // Compares the text along with the status, so a failure shows what the server said.
    expect({ status: answer.status, text }).toMatchObject({ status: 200 })
    return JSON.parse(text) as T
  }
  const { db, approvals, events } = root
  db.saveSessionMetadata({ id: 's', adapterId: 'agent', label: 'Fix', createdAt: at, lastActiveAt: at })
  // Its parent is `card`, which is why it must turn up in the history of that subagent.
  const step = {
    sessionUpdate: 'tool_call',
    toolCallId: 'step',
    title: '',
    _meta: { orvane: { parentToolCallId: 'card' } },
  }
  db.appendSessionUpdate('s', { type: 'session_update', update: step } as SessionUpdate, at)
  for (let turn = 0; turn < 40; turn++) db.appendSessionUpdate('s', { type: 'user_prompt', text: `${turn}` }, at)

  // Too little for all 41 updates, the step and 40 prompts, so the latest page has to say where
  // the earlier ones end.
  const budgetBytes = 400
  const latest = await ask<SessionHistoryPage>(`/agent/session-history?sessionId=s&budgetBytes=${budgetBytes}`)
  const { epoch, earlier } = latest
  const place = `epoch=${encodeURIComponent(epoch!)}&beforeSeq=${earlier!.beforeSeq}`
  const before = await ask<SessionHistoryPage>(
    `/agent/session-history/earlier?sessionId=s&${place}&budgetBytes=${budgetBytes}`,
  )
  // The two pages must meet without a gap or an overlap.
  expect(before.updates.at(-1)!.seq + 1).toBe(latest.updates[0]!.seq)
  // Numbers start at 1 with the step, so index 4 is update 5, the prompt `3`.
  const { rowId } = db.getSessionUpdateIndex('s')[4]!
  const around = { around: { rowId, logId: null }, budgetBytes }
  expect(await ask('/agent/session-history/around', { sessionId: 's', request: around })).toMatchObject({
    anchorSeq: 5,
  })
  // A place can also be given as a plain number.
  expect(
    await ask('/agent/session-history/around', { sessionId: 's', request: { around: 7 }, budgetBytes }),
  ).toMatchObject({ epoch })
  const panel = await ask<SessionHistoryPage>('/agent/subagent-history?sessionId=s&toolCallId=card')
  expect(panel.updates.map(({ seq }) => seq)).toContain(1)

  const announced: unknown[] = []
  // Announced twice: `normal` while the approval waits, and undefined once it is decided.
  events.on('state-changed', (record) => announced.push((record as { awaitingApproval?: string }).awaitingApproval))
  const execute = vi.fn<() => Promise<string>>(async () => 'done')
  approvals.registerExecutor({ kind: 'session-archive', recheck: async () => null, execute })
  const facts = { kind: 'session-archive', name: 'Old' } as const
  const { approvalId } = approvals.request({
    requesterSessionId: 's',
    kind: facts.kind,
    args: {},
    preconditions: null,
    facts,
  })
  expect(await ask('/agent/approvals')).toMatchObject([{ id: approvalId, facts, requesterSessionName: 'Fix' }])
  const decision = { approvalId, decision: 'approve', grant: 'always' }
  // The answer comes while the action is still running, so the outcome below has to be waited for.
  expect(await ask('/agent/approvals/resolve', decision)).toEqual({ status: 'running' })
  await vi.waitFor(() => expect(announced).toEqual(['normal', undefined]))
  await vi.waitFor(() => expect(db.getApproval(approvalId)?.status).toBe('approved'))
  // The decision leaves one unread message for the session that asked.
  expect(root.inbox.unreadCount('s')).toBe(1)
  const [grant] = await ask<{ id: string }[]>('/agent/approval-grants')
  expect(await ask('/agent/approval-grants/revoke', { grantId: grant!.id })).toBe(true)
  // A decision is required, so leaving it out is refused.
  expect((await page.request('/agent/approvals/resolve', { body: { approvalId } })).status).toBe(400)
})
