/*
 * Answers an agent that reads its inbox, after waiting for matching items if it asked for that.
 * The items found are turned into rows and cut to what one answer can hold, and only those that
 * are handed over get marked as read. The rest stay as they were for the next call, and the hints
 * tell the agent whether to make one.
 */
import { z } from 'zod'
import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import type { InboxItem } from '#backend/storage/tables/inbox-items.ts'
import { listAnswer, recordText } from '../server/answers.ts'
import { defineTool } from '../server/tool.ts'
import { maxWaitSeconds } from '../server/waiting.ts'
import { parseToolId, typedId } from '../text/tool-ids.ts'
import type { SessionToolPorts } from './session-ports.ts'

const maxItems = 50
/** The longest answer with inbox items. Agent programs cut longer ones, and what they cut would count as read. */
const maxAnswerChars = 24_000

export function createInboxReadTool({ db, creation, inbox }: SessionToolPorts) {
  function toRow({ fromSessionId: from, fromTaskId, payload, createdAt, readAt }: InboxItem) {
    // What is left in `said` goes into the row after the sender and the task, so a payload field
    // of the same name would replace those. `result`, `at` and `read` are set last and can't be
    // replaced.
    const { kind, approvalId, result, ...said } = recordOf(payload) ?? {}
    return {
      kind,
      ...(from && { from: typedId('session', from), fromName: creation.sessionTarget(from)?.name }),
      taskId: fromTaskId && typedId('task', fromTaskId),
      approvalId: typeof approvalId === 'string' ? typedId('approval', approvalId) : undefined,
      ...said,
      // An outcome is stored as text, and would be quoted twice.
      result: recordOf(parseJson(textOf(result) ?? '')) ?? result,
      at: createdAt,
      read: readAt !== null || undefined,
    }
  }

  /** Takes as many items as fit into one answer, and at least one. */
  function takeFitting(items: InboxItem[]) {
    // The sum also grows with rows that are left out, so the rows taken are an unbroken run from
    // the start. Rows of 20,000, 5,000 and 100 characters add up to 20,000, 25,000 and 25,100, and
    // only the first is taken. A first row of 30,000 passes too, or it would block the inbox for
    // good.
    let length = 0
    const entries = items.slice(0, maxItems).map((item) => ({ item, row: toRow(item) }))
    return entries.filter(({ row }, index) => (length += recordText(row).length) <= maxAnswerChars || index === 0)
  }

  return defineTool({
    name: 'inbox_read',
    description:
      'Reads your unread inbox, oldest first, and marks it read: messages and reports of sessions, states of those you started, outcomes of your approvals, news of watched pull requests.',
    // Nothing in the workspace changes, and a wake must not end in a question to the user.
    readOnly: true,
    inputSchema: {
      waitSeconds: z
        .number()
        .min(0)
        .optional()
        .describe(
          `If nothing is there, wait this long (at most ${maxWaitSeconds}). For longer, end your turn: you are woken.`,
        ),
      from: z.string().optional().describe('Only items from this session (session:…).'),
      kinds: z
        .array(z.enum(['message', 'report', 'state', 'approval']))
        .min(1)
        .optional()
        .describe('Only items of these kinds.'),
      includeRead: z.boolean().optional().describe('The newest items, read or not: for an answer that you lost.'),
    },
    async handler({ waitSeconds = 0, from, kinds, includeRead }, { callerSessionId, signal }) {
      const filter = { kinds, fromSessionId: from === undefined ? undefined : parseToolId(from, 'session', 'from').raw }
      // A wish for 120 seconds becomes 50,000 ms.
      const timeoutMs = Math.min(waitSeconds, maxWaitSeconds) * 1000
      await inbox.waitForItems(callerSessionId, { ...filter, timeoutMs, signal })
      // Nobody may be left to take the answer.
      if (signal.aborted) return listAnswer({ total: 0, hint: 'The wait was cut short. Call inbox_read again.' }, [])

      const items = db.listInboxItems(callerSessionId, { ...filter, read: includeRead ? undefined : false })
      // The newest items have to survive the cut when read ones are included, so the list is
      // reversed for it and then put back in order.
      const taken = includeRead ? takeFitting(items.toReversed()).reverse() : takeFitting(items)
      inbox.markRead(
        callerSessionId,
        taken.map(({ item }) => item.id),
      )
      // Counted after the marking and without the filter, so it includes items that `from` or
      // `kinds` kept out. That is why the hint says to drop them.
      const unread = inbox.unreadCount(callerSessionId)
      const hints = [
        unread > 0 && `${unread} more unread: call inbox_read again${from || kinds ? ' without from and kinds' : ''}.`,
        taken.some(({ item }) => item.kind === 'state') &&
          'session_read shows what a session that came to rest said last.',
        taken.length === 0 && timeoutMs > 0 && 'Nothing came. End your turn: you are woken when something does.',
      ]
      const hint = hints.filter(Boolean).join(' ') || undefined
      // `total` counts the items found before the cut, so it can exceed the number of rows.
      return listAnswer(
        { total: items.length, hint },
        taken.map(({ row }) => row),
      )
    },
  })
}
