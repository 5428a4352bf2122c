/*
 * Reads task lists and task updates out of tool results, which may be JSON or plain sentences.
 * Both parsers try the JSON shape first and fall back on matching the text. They return undefined
 * when neither form fits, which differs from an empty list.
 */
import { z } from 'zod'
import { isRecord, parseJson } from '#common/json/read.ts'
import { textsOf } from '#backend/agents/adapters/shared/transcript-updates.ts'

export const taskStatus = z.enum(['pending', 'in_progress', 'completed'])
/**
 * A malformed owner or blockedBy is replaced by a default, so it doesn't cost the whole list; a
 * bad id, subject or status does.
 */
const task = z.object({
  id: z.string(),
  subject: z.string(),
  status: taskStatus,
  owner: z.string().optional().catch(undefined),
  blockedBy: z.array(z.string()).catch([]),
})
const taskList = z.object({ tasks: z.array(task) })
const taskUpdate = z.object({
  success: z.boolean(),
  taskId: z.string(),
  updatedFields: z.array(z.string()),
  error: z.string().optional().catch(undefined),
})

export type Task = z.infer<typeof task>

/** The first JSON value in a result's content that has this shape. */
export function parseJsonResult<Value>(content: unknown, shape: z.ZodType<Value>): Value | undefined {
  const values = isRecord(content) ? [content] : textsOf(content).map(parseJson)
  return values.map((value) => shape.safeParse(value).data).find((value) => value !== undefined)
}

export function parseTaskList(content: unknown): Task[] | undefined {
  const json = parseJsonResult(content, taskList)
  if (json) return json.tasks
  for (const text of textsOf(content)) {
    if (text.trim() === 'No tasks found') return []
    // One line that doesn't parse rejects the whole text, so a partial list is never returned.
    const tasks = text.trim().split('\n').map(parseTaskLine)
    if (tasks.every((one) => one !== undefined)) return tasks
  }
  return undefined
}

function parseTaskLine(line: string): Task | undefined {
  // "#3 [pending] Fix it (dev) [blocked by #1, #2]" is taken apart from the end: first the
  // blockers 1 and 2, then the owner "dev", which leaves the subject "Fix it".
  const [, id, status, whole] = /^#(\S+) \[(pending|in_progress|completed)\] (.+)$/.exec(line) ?? []
  if (!id || !whole) return undefined
  const [, rest = whole, blockers] = /^(.+) \[blocked by (#[^,\]]+(?:, #[^,\]]+)*)\]$/.exec(whole) ?? []
  const [, subject = rest, owner] = /^(.+) \(([^()]*)\)$/.exec(rest) ?? []
  const blockedBy = blockers?.split(', ').map((blocker) => blocker.slice(1)) ?? []
  return { id, subject, status: taskStatus.parse(status), ...(owner && { owner }), blockedBy }
}

export function parseTaskUpdate(content: unknown, givenId?: string): z.infer<typeof taskUpdate> | undefined {
  const json = parseJsonResult(content, taskUpdate)
  if (json) return json
  for (const error of textsOf(content).map((text) => text.trim())) {
    // The deletion message names no task, so the id must come from the caller; without one the
    // text is passed over.
    const taskId = error === 'Failed to delete task' ? givenId : /^Task #(\S+) not found$/.exec(error)?.[1]
    if (taskId) return { success: false, taskId, updatedFields: [], error }
  }
  return undefined
}
