/*
 * Tells what still runs in the background when an agent stops. A list of tasks from the program is
 * filtered and sorted into roles; without one, only the number of sub-agents is known.
 */
import { isText } from '#common/json/checks.ts'
import { isRecord, type JsonRecord } from '#common/json/read.ts'
import type { BackgroundWorkEntry, BackgroundWorkRole } from '#backend/agents/sessions/tracking/background-work.ts'
import type { BackgroundCensus, NativeHookEvent } from './hook-event.ts'

const runningStatuses = new Set(['running', 'pending'])
const agentTypes = new Set(['subagent', 'local_agent', 'remote_agent', 'teammate', 'in_process_teammate'])

/**
 * Whether an agent waits for its background work, by the type of that: it does for sub-agents and workflows, but a
 * command in the background may run for ever.
 */
const roles = new Map<string, BackgroundWorkRole>([
  ['subagent', 'holding'],
  ['local_agent', 'holding'],
  ['workflow', 'holding'],
  ['local_workflow', 'holding'],
  ['teammate', 'teammate'],
  ['in_process_teammate', 'teammate'],
])

export function readBackgroundCensus(
  { subagents }: Pick<NativeHookEvent, 'subagents'>,
  { background_tasks: tasks }: JsonRecord,
): BackgroundCensus | undefined {
  // Even an empty list counts as authoritative: it says that nothing runs, while undefined says
  // that nothing is known.
  if (Array.isArray(tasks)) return { authoritative: true, census: tasks.flatMap(censusEntryOf) }
  return subagents.length > 0 ? { authoritative: false, count: subagents.length } : undefined
}

function censusEntryOf(task: unknown, index: number): BackgroundWorkEntry[] {
  if (!isRecord(task)) return []
  const { id, type, status, ambient, description } = task
  if (!isText(type) || !isText(status) || !runningStatuses.has(status)) return []
  // A type without a role, such as `shell`, is detached. So is `remote_agent`, though it counts as
  // an agent.
  const role = roles.get(type) ?? 'detached'
  // Work that holds the turn must not get lost for lack of an id, so its index in the list names
  // it. Other work without an id is dropped.
  const taskId = (isText(id) && id) || (role === 'holding' && `unidentified:${index}`)
  if (!taskId) return []
  const agent = agentTypes.has(type)
  return [{ taskId, role, agent, ambient: ambient === true, description: isText(description) ? description : '' }]
}
