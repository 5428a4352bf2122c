/*
 * Reads AI triggers, the tasks they launched and their runs through TanStack Query, and derives
 * the buckets and badge counts from them. Session records and task summaries decide which tasks
 * wait for the person, and those task ids go along with the request for runs. The runs sit in one
 * cache entry whose key doesn't name these ids, so an effect asks again when they change. The
 * buckets are worked out anew on render from runs, triggers, waiting and unread tasks, cleared
 * runs and the current time.
 */
import { queryOptions, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { sessionBucket } from '#common/attention/session-buckets.ts'
import type { AiTrigger } from '#common/automations/automation.ts'
import { ChunkIterator } from '#common/collections/iterators.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { tasksQuery } from '#ui/foundation/cache/tasks-query.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { useWindowAttended } from '#ui/foundation/page-attention.ts'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import { hasUnreadReply } from '#ui/session/view/status/session-facts.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { useClearedRunIds } from '../runs/kept-runs.ts'
import { bucketAutomationRuns } from '../runs/run-sections.ts'
import { checkTriggerNow } from './check-trigger.ts'

type Triggers = Pick<BackendClient, 'aiTriggers'>

/**
 * Holds for a single request. A read that is split over several requests can return more runs than
 * this in total.
 */
export const runPageLimit = 100
/** How many tasks one request names: they go in its address, which a server takes only up to a length. */
const waitingTasksPerRequest = 100
const activePollMs = 15_000

/**
 * Without retries a failed read shows as an error at once, instead of after the default repeated
 * attempts.
 */
const aiTriggersQuery = ({ aiTriggers }: Triggers) =>
  queryOptions({ queryKey: queryKeys.aiTriggers(), queryFn: () => aiTriggers.listTriggers(), retry: false })

export const useAiTriggers = () => useQuery(aiTriggersQuery(useBackendClient()))

const launchedTasksQuery = ({ aiTriggers }: Triggers) =>
  queryOptions({
    queryKey: queryKeys.aiTriggerLaunchedTasks(),
    queryFn: () => aiTriggers.listLaunchedTasks(),
    retry: false,
  })

export const useLaunchedTasks = () => useQuery(launchedTasksQuery(useBackendClient()))

/**
 * Sessions without a task are dropped. A task with two blocked sessions is listed twice.
 */
const waitingTaskIds = (sessions: readonly SessionRecord[]) =>
  sessions.flatMap((session) => (session.taskId && sessionBucket(session) === 'blocked' ? [session.taskId] : []))
const unreadTaskIds = (sessions: readonly SessionRecord[]) =>
  sessions.flatMap((session) => (session.taskId && hasUnreadReply(session) ? [session.taskId] : []))

const heldTaskIds = (tasks: readonly TaskSummary[]) =>
  new Set(tasks.flatMap(({ id, status }) => (status === 'on-hold' ? [id] : [])))

/** As everywhere, a task on hold asks for nothing. */
function useWaitingTaskIds(): string[] {
  const { data: waiting = [] } = useAgentSessions(waitingTaskIds)
  const { data: held } = useQuery({ ...tasksQuery(useBackendClient()), select: heldTaskIds })
  // Until the tasks have loaded, held is undefined and no id is filtered out, so a task on hold
  // can count as waiting for a moment.
  return waiting.filter((id) => !held?.has(id))
}

/** The newest runs, and older ones whose task waits for the person. */
export async function readAutomationRuns({ aiTriggers }: Triggers, waitingTaskIds: readonly string[]) {
  // With no ids there is still one empty part, as the newest runs must be asked for anyway. 250
  // ids make three requests, of 100, 100 and 50.
  const parts = waitingTaskIds.length > 0 ? [...new ChunkIterator(waitingTaskIds, waitingTasksPerRequest)] : [[]]
  // An empty part joins to an empty string, which is sent as null. One failing request fails the
  // whole read.
  const answers = await Promise.all(parts.map((ids) => aiTriggers.listAutomationRuns(runPageLimit, ids.join() || null)))
  // Several answers can hold the same run. The map keeps one per runId, at the place where it
  // first appeared and with the content that came last.
  return [...new Map(answers.flat().map((run) => [run.runId, run])).values()]
}

/** Recent runs of all machines. They are asked for again and again only while one of them is under way. */
export function useAutomationRuns({ active = false }: { active?: boolean } = {}) {
  const client = useBackendClient()
  const isAttended = useWindowAttended()
  const { data: launched = [] } = useLaunchedTasks()
  const waiting = useWaitingTaskIds()
  const ids = launched.map(({ taskId }) => taskId).filter((taskId) => waiting.includes(taskId))
  // A string compares by value, while ids is a new array on each render and would set off the
  // effect below each time.
  const asked = ids.join()
  const runs = useQuery({
    queryKey: queryKeys.automationRuns(),
    queryFn: () => readAutomationRuns(client, ids),
    retry: false,
    // Polling needs all three: a caller that asks for it, an attended window and a run that is
    // queued, claimed or running. It is decided anew from the latest data, so it ends once the
    // last such run has finished.
    refetchInterval: ({ state: { data } }) =>
      active &&
      isAttended &&
      data?.some(({ status }) => status === 'queued' || status === 'claimed' || status === 'running')
        ? activePollMs
        : false,
  })
  // The run of a task that waits can be older than all that were listed.
  const { refetch } = runs
  // Nothing is asked when the list becomes empty, since the runs already held cover that case.
  useEffect(() => {
    if (asked) void refetch()
  }, [asked, refetch])
  return runs
}

/** The runs at their places, as the view and the badges show them. */
export function useRunBuckets({ active = false }: { active?: boolean } = {}) {
  const { data: runs = [], ...result } = useAutomationRuns({ active })
  const { data: triggers = [] } = useAiTriggers()
  const waiting = useWaitingTaskIds()
  const { data: unread = [] } = useAgentSessions(unreadTaskIds)
  const clearedRunIds = useClearedRunIds()
  const now = useNow()
  const triggerIds = new Set(triggers.map(({ id }) => id))
  const context = { now, triggerIds, waitingTaskIds: waiting, unreadTaskIds: unread, clearedRunIds }
  return { ...result, runs, now, buckets: bucketAutomationRuns(runs, context) }
}

export function useCheckTriggerNow() {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  return useMutation({
    mutationFn: (id: string) => checkTriggerNow(client, id),
    // The returned promise keeps the mutation pending until the invalidated queries on screen have
    // been read again. A failed check invalidates nothing.
    onSuccess: (_answer, id) =>
      Promise.all(
        [queryKeys.aiTriggers(), queryKeys.automationRuns(), queryKeys.aiTriggerRunsFor(id)].map((queryKey) =>
          queryClient.invalidateQueries({ queryKey }),
        ),
      ),
  })
}

/** An old one may lack a name. */
export const automationName = ({ name, query, id }: Pick<AiTrigger, 'name' | 'query' | 'id'>): string =>
  name || query || id

/** What the top bar says of automations. */
export function useAutomationRunBadges(): { needsYou: number; unread: number } {
  const { buckets } = useRunBuckets()
  return { needsYou: buckets.needsYouCount, unread: buckets.unreadCount }
}
