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

/** Checks a record from a page; undefined for one that isn't valid. */
export function parseActionFired(value: unknown): ActionFired | undefined {
  return actionFiredSchema.safeParse(value).data
}
