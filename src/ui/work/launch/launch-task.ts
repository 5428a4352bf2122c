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
/** A launch request. The page chooses the task's id, so that it can look for the task when the answer is lost. */
export type SentLaunch = LaunchTaskInput & { taskId: string }

const retryDelaysMs = [500, 1_000, 2_000, 4_000, 8_000, 15_000]

/**
 * Launches a task exactly once. When the answer is lost, the task may exist all the same, and a second launch would
 * make another worktree and agent. So the request is repeated only when the task is known to be missing. Answers
 * undefined when the task was found.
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

/** Sends one launch request, and logs how long it took. */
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

/** The names of the agent and account of a launch, for the page to show. */
export function agentFacts(
  queryClient: QueryClient,
  { adapterId, strategy }: { adapterId?: string | undefined; strategy?: SessionStrategy | undefined },
): Pick<PendingLaunchInfo, 'agentName' | 'sessionKind'> {
  const agents = queryClient.getQueryData<readonly AgentListEntry[]>(queryKeys.agentAdapters())
  return { agentName: agents?.find(({ id }) => id === adapterId)?.name, sessionKind: strategy }
}

/** An item's short name: `#12` for a number, and a tracker's key as it is. */
export const itemRefOf = ({ identifier }: Pick<LaunchLink, 'identifier'>): string | undefined =>
  identifier ? identifier.replace(/^(?=\d+$)/, '#') : undefined
