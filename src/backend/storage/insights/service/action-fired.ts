import { z } from 'zod'
import type { ActionFired } from '#common/insights/insights.ts'

const nullableText = z.string().nullish()

const actionFiredSchema = z.object({
  taskId: z.string(),
  itemKind: z.enum(['task', 'issue', 'pr']),
  action: z.string(),
  surface: z.string(),
  agentOrigin: z.enum(['explicit-pick', 'action-pinned', 'inherited']),
  adapterId: nullableText,
  modelId: nullableText,
  modeId: nullableText,
})

/** Undefined for a record that a page should not have sent. */
export function parseActionFired(value: unknown): ActionFired | undefined {
  return actionFiredSchema.safeParse(value).data
}
