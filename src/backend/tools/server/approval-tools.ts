/*
 * Lets an agent page through the requests that wait in the approval queue, and withdraw one. A
 * list call filters the queue's pending requests, cuts a page and only then builds the rows, so
 * facts are written out just for the rows that are sent. A cancel call passes the raw id and the
 * caller's session to the queue, whose result decides between a record and an error. Neither tool
 * files a request for approval, so no executors go with them.
 */
import { z } from 'zod'
import type { PendingApproval } from '#common/approvals/approval.ts'
import { severityOf } from '#common/approvals/rules.ts'
import { entityLink } from '#common/links/entity-link.ts'
import { clipText } from '#common/text/clip-text.ts'
import type { ApprovalQueue } from '#backend/agents/sessions/approvals/approval-queue.ts'
import { parseToolId, typedId } from '../text/tool-ids.ts'
import { ToolError } from '../tool-error.ts'
import { listAnswer, recordAnswer, recordText } from './answers.ts'
import { cutPage, detailArgument, pagingArguments } from './paging.ts'
import { unknownId } from './refusals.ts'
import { defineTool, type ToolFamily } from './tool.ts'

const maxFactsLength = 2000

/** The tools by which an agent sees what waits for the person, and takes its own requests back. */
export function createApprovalTools(approvals: Pick<ApprovalQueue, 'listPending' | 'cancel'>): ToolFamily {
  const list = defineTool({
    name: 'approval_list',
    description: "Lists the requests of all sessions that wait for the user's approval or are being carried out.",
    readOnly: true,
    inputSchema: {
      taskId: z.string().optional().describe('Only approvals asked from this task (task:…).'),
      detail: detailArgument,
      ...pagingArguments(),
    },
    handler(args) {
      const taskId = args.taskId === undefined ? undefined : parseToolId(args.taskId, 'task', 'taskId').raw
      // The filter runs before the page is cut, so `total` and the cursor's offset count only the
      // matching requests, and a follow-up call must pass the same taskId. With a taskId, requests
      // that came from no task drop out.
      const kept = approvals.listPending().filter(({ requesterTaskId }) => !taskId || requesterTaskId === taskId)
      const { header, rows } = cutPage('approval_list', kept, args)
      // With `short` the spread value is false, which adds no field to the row.
      return listAnswer(
        header,
        rows.map((approval) => ({ ...approvalRow(approval), ...(args.detail === 'full' && factsOf(approval)) })),
      )
    },
  })

  const cancel = defineTool({
    name: 'approval_cancel',
    description: 'Withdraws a request of yours that the user has not answered yet.',
    inputSchema: { approvalId: z.string().describe('The request to withdraw (approval:…).') },
    handler({ approvalId }, { callerSessionId }) {
      const { raw } = parseToolId(approvalId, 'approval', 'approvalId')
      // The queue is asked by the raw id, while answers and errors name the typed one.
      const id = typedId('approval', raw)
      const answer = approvals.cancel(raw, callerSessionId)
      switch (answer.result) {
        case 'not-found':
          throw unknownId('approval', raw, 'approval_list')
        case 'answering':
          throw new ToolError(
            `${id} is being answered by the user now, so it can no longer be withdrawn. Its outcome arrives in your inbox.`,
          )
        case 'running':
          throw new ToolError(
            `${id} was already approved and is running, so it can't be withdrawn. Its outcome arrives in your inbox.`,
          )
        // A request that is already settled is no error: its outcome is told, and `unchanged` says
        // that this call did nothing.
        case 'settled':
          return recordAnswer({ id, status: answer.outcome, unchanged: true })
        case 'cancelled':
          return recordAnswer({ id, status: 'cancelled' })
      }
    },
  })

  return { tools: [list, cancel], executors: [] }
}

function approvalRow(approval: PendingApproval) {
  const { id, status, kind, summary, facts, requesterSessionId, requesterTaskId, createdAt } = approval
  return {
    id: typedId('approval', id),
    status,
    kind,
    summary,
    severity: severityOf(facts),
    requester: typedId('session', requesterSessionId),
    requesterUrl: entityLink('session', requesterSessionId),
    requesterName: approval.requesterSessionName,
    ...(requesterTaskId && { taskId: typedId('task', requesterTaskId), taskName: approval.requesterTaskName }),
    createdAt,
  }
}

function factsOf({ facts }: PendingApproval) {
  const whole = recordText(facts)
  // Comparing with the whole text shows whether anything was clipped. The flag matters to the
  // reader, since a cut text may no longer parse as JSON.
  const text = clipText(whole, maxFactsLength)
  return { text, ...(text !== whole && { cut: true }) }
}
