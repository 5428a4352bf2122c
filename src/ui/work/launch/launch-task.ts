import type { QueryClient } from '@tanstack/react-query'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { LaunchLink, LaunchTaskInput, LaunchTaskResult } from '#common/tasks/launch.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { askPatiently } from '#ui/foundation/client/ask-patiently.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { cachedTask } from '#ui/foundation/helpers/place-context.ts'
import { readPendingLaunchInfo, rememberPendingLaunchInfo, type PendingLaunchInfo } from './launch-facts.ts'
import { putCachedTask } from '../tasks/tasks.ts'
import type { LaunchDeps } from './launch-deps.ts'
import { rememberTrackerProjects } from './tracker-project.ts'
import { lookForTask } from './look-for-task.ts'

type AppClient = BackendClient['app']
/** A page chooses the id, so that it can look for the task. */
export type SentLaunch = LaunchTaskInput & { taskId: string }

const retryDelaysMs = [500, 1_000, 2_000, 4_000, 8_000, 15_000]

/**
 * Launches a task, once. When the answer is lost, nobody knows whether the back end has the launch: a second one would get a
 * worktree and an agent of its own, so it is sent again only when the task is known to be missing. Answers nothing for a
 * task that was found to be there.
 */
export async function launchTaskWithRetry(
  { app, queryClient, sleep }: Pick<LaunchDeps, 'app' | 'queryClient' | 'sleep'>,
  input: SentLaunch,
): Promise<LaunchTaskResult | undefined> {
  const { taskId } = input
  let isSent = false
  const send = async () => {
    if (isSent) {
      const isListed = cachedTask(queryClient, taskId)
      const presence = isListed ? 'seeded' : await lookForTask(app, taskId)
      if (presence === 'seeded') return undefined
      if (presence === 'unknown') throw new ConnectionLostError()
    }
    isSent = true
    return launchTaskTimed(app, queryClient, input)
  }
  return askPatiently(send, retryDelaysMs, sleep)
}

/** One call, whose duration is logged. */
export async function launchTaskTimed(
  app: AppClient,
  queryClient: QueryClient,
  input: LaunchTaskInput,
): Promise<LaunchTaskResult> {
  const startedAt = performance.now()
  const { trigger = 'unknown', repos } = input
  const known = {
    trigger,
    mode: trigger === 'pull_request' ? (input.mode ?? null) : null,
    repoCount: repos.length,
  }
  const measure = () => Math.round((performance.now() - startedAt) * 10) / 10

  let result: LaunchTaskResult
  try {
    result = await app.launchTask(input)
  } catch (err) {
    const durationMs = measure()
    pageLog('task-launch', 'launchTask mutation failed', { ...known, durationMs, error: errorMessage(err) }, 'warn')
    throw err
  }

  const { task, worktrees, errors, timings } = result
  const facts = { ...known, worktreeCount: worktrees.length, errorCount: errors.length, durationMs: measure() }
  pageLog('task-launch', 'launchTask mutation resolved', { ...facts, backendTimings: timings })
  if (!readPendingLaunchInfo(task.id)) {
    const itemRef = input.issueLink && itemRefOf(input.issueLink)
    rememberPendingLaunchInfo(task.id, { ...agentFacts(queryClient, input), itemRef })
  }
  putCachedTask(queryClient, task)
  rememberTrackerProjects(app, input)
  return result
}

/** By which agent a launch starts, as people call it. */
export function agentFacts(
  queryClient: QueryClient,
  { adapterId, strategy }: { adapterId?: string | undefined; strategy?: SessionStrategy | undefined },
): Pick<PendingLaunchInfo, 'agentName' | 'sessionKind'> {
  const agents = queryClient.getQueryData<readonly AgentListEntry[]>(queryKeys.agentAdapters())
  return { agentName: agents?.find(({ id }) => id === adapterId)?.name, sessionKind: strategy }
}

/** `#12` for a number, and a tracker's key as it is. */
export const itemRefOf = ({ identifier }: Pick<LaunchLink, 'identifier'>): string | undefined =>
  identifier ? identifier.replace(/^(?=\d+$)/, '#') : undefined
