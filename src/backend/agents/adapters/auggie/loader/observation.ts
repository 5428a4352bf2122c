import type { JsonRecord } from '#common/json/read.ts'

/**
 * What may leave the program of a hook's payload: no file contents, no commands, and nothing unbounded. Runs as text
 * inside the program (see `loader-source.ts`): it may use nothing outside itself.
 */
export function sanitizeObservation(payload: JsonRecord): JsonRecord {
  let bytesLeft = 393_216
  const fieldsOf = (value: unknown) => (typeof value === 'object' && value !== null ? (value as JsonRecord) : {})
  const copy = (from: unknown, names: string, longest = Infinity) => {
    const copied: JsonRecord = {}
    for (const name of names.split(' ')) {
      const value = fieldsOf(from)[name]
      if (typeof value !== 'string') continue
      copied[name] = value.slice(0, longest)
      bytesLeft -= Buffer.byteLength(value.slice(0, longest))
      if (bytesLeft < 0) throw new Error('Native hook observation exceeds its budget')
    }
    return copied
  }

  const observation = {
    ...copy(payload, 'conversation_id hook_event_name hook_type cwd tool_name agent_stop_cause transcript_path'),
    ...copy(payload, 'permission_mode source agent_id teammate_name notification_type'),
    ...copy(payload, 'user_prompt prompt last_assistant_message error_details', 1000),
  }
  const [root] = Array.isArray(payload.workspace_roots) ? Object.values(copy(payload.workspace_roots, '0')) : []
  if (root !== undefined) observation.workspace_roots = [root]
  const effort = copy(payload.effort, 'level')
  if ('level' in effort) observation.effort = effort
  const input = payload.tool_name === 'SendMessage' ? copy(payload.tool_input, 'to') : {}
  if ('to' in input) observation.tool_input = input
  const tasks = payload.background_tasks
  if (!Array.isArray(tasks)) return observation
  if (tasks.length > 128) throw new Error('Native hook background census exceeds its budget')
  observation.background_tasks = tasks.map((task) => ({
    ...copy(task, 'id type status'),
    ...(fieldsOf(task).ambient === true && { ambient: true }),
    ...copy(task, 'description', 1000),
  }))
  return observation
}
