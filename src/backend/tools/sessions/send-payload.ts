/*
 * Shapes what one session may send to another's inbox, and turns the free strings of a tool call
 * into that shape. Refs and blockers are trimmed, then rebuilt as typed ids, or kept as URLs in
 * the case of links. Text that fits no accepted form ends in a refusal that tells the agent what
 * to pass instead.
 */
import { z } from 'zod'
import { sessionWaitingKind } from '#common/session/activity.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { reportStatuses } from '#backend/storage/tables/session-facts.ts'
import { badArgument } from '../server/refusals.ts'
import { parseToolId, typedId } from '../text/tool-ids.ts'
import { ToolError } from '../tool-error.ts'

const maxRefLength = 2048
const refs = z.array(z.string()).optional()
const blockedOnSchema = z.object({ kind: z.enum(['permission', 'input', 'approval']), ref: z.string().optional() })

/** What one session may put into the inbox of another. */
export const sendPayloadSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('message'), text: z.string(), refs }),
  z.object({
    kind: z.literal('report'),
    status: z.enum(reportStatuses),
    text: z.string(),
    blockedOn: blockedOnSchema.optional(),
    refs,
  }),
])
export type SendPayload = z.infer<typeof sendPayloadSchema>

export function readRef(argument: string): string {
  const text = argument.trim()
  try {
    // Text without an http(s) scheme has to parse as one of the four id kinds. A ToolError from
    // that parse is swallowed below, so a bad id and a bad URL end in the same message; other
    // errors are rethrown.
    if (!/^https?:\/\//i.test(text)) {
      const { kind, raw } = parseToolId(text, ['note', 'file', 'task', 'session'], 'refs')
      return typedId(kind, raw)
    }
    if (text.length <= maxRefLength && !/\s/.test(text) && URL.canParse(text)) return text
  } catch (err) {
    if (!(err instanceof ToolError)) throw err
  }
  throw badArgument(
    `${JSON.stringify(text)} is not a usable ref. Pass a note:, file:, task: or session: id, a Orvane link, or an http(s) URL.`,
  )
}

export function readBlockedOn(
  argument: string,
  caller: SessionRecord | undefined,
  pendingApprovalIds: readonly string[],
): z.infer<typeof blockedOnSchema> {
  const text = argument.trim()
  if (text === 'permission' || text === 'input') {
    // The request ref is added only if the caller's present wait is of the claimed kind. Claiming
    // "permission" while waiting for input yields just { kind: 'permission' }.
    const { kind, requestId } = (caller && sessionWaitingKind(caller)) ?? {}
    return { kind: text, ...(kind === text && requestId && { ref: typedId('request', requestId) }) }
  }
  const { raw } = parseToolId(text, 'approval', 'blockedOn')
  const ref = typedId('approval', raw)
  if (pendingApprovalIds.includes(raw)) return { kind: 'approval', ref }
  throw badArgument(
    `${ref} is not an approval you have pending. Pass the approvalId from the awaiting-approval result, or use blockedOn "permission" or "input".`,
  )
}
