import { expect } from 'vitest'
import type { InboxPayload } from '#backend/agents/sessions/inbox/payloads.ts'
import { openTaskPage, scriptedAdapterId as adapterId, until } from '../../handlers/tasks/testing/task-page.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { connectTools } from './test-tools.ts'

export const rawOf = (typed: unknown): string => String(typed).replace(/^\w+:/, '')

/** Opens a real server, and tasks with running agents in whose name a test calls tools. */
export async function openAgentsOnTasks() {
  const page = await openTaskPage()
  const { root } = page

  async function launch(name: string) {
    const { taskId, place, sessionId } = await page.prepare(name, { adapterId, prompt: `say ${name} is at work` })
    await until(() => root.agent.findSessionRecord(sessionId!)?.state === 'unread')
    const tools = await connectTools(root, sessionId!)
    return { ...tools, taskId, place, sessionId: sessionId!, task: `task:${taskId}`, session: `session:${sessionId}` }
  }

  /** Approves the action that a tool has asked for, and answers the outcome that its agent is told. */
  async function approve(answer: Record<string, unknown>, choice?: string) {
    expect(answer).toMatchObject({ status: 'awaiting-approval' })
    const approvalId = rawOf(answer.approvalId)
    const { requesterSessionId } = root.db.getApproval(approvalId)!
    await root.approvals.resolve(approvalId, 'approve', undefined, choice)
    const find = () =>
      root.db
        .listInboxItems(requesterSessionId)
        .map(({ payload }) => payload as InboxPayload)
        .find((payload) => payload.kind === 'approval' && payload.approvalId === approvalId)
    // What was approved may run git for minutes on a busy machine.
    const outcome = await waitUntil(find, { what: 'the outcome of an approval', timeoutMs: 300_000 })
    return outcome as Extract<InboxPayload, { kind: 'approval' }>
  }

  return { ...page, launch, approve }
}
