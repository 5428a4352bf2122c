/*
 * Turns the start failures of a task into card models and runs their retries. The failures come
 * from a query; laid over them are the dismissals, shared by all users of one query client, and
 * the retries begun here, kept per component. A retry marks the failure as started, watches the
 * session list under a fresh launch key and only then asks the back end to launch. The watch hands
 * over the session that appears, and is stopped when the launch does not start.
 */
import { useQuery, useQueryClient, type QueryClient } from '@tanstack/react-query'
import { useEffect, useRef, useState } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskLaunchPhaseEvent, TaskStartFailure } from '#common/tasks/launch.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { createPageValue, usePageValue, type PageValue } from '#ui/foundation/page-value.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { createListAppearanceWatcher } from '#ui/session/data/list-appearance.ts'
import { useRetryTaskLaunch, useTaskStartFailuresQuery } from '#ui/work/tasks/tasks.ts'

/**
 * `retry` is 'pending' both while the back end reports a retry and from the moment one is begun
 * here.
 */
export interface StartFailureCardModel {
  failure: TaskStartFailure
  agentName: string
  retry: 'available' | 'pending'
  onRetry: () => void
  onDismiss: () => void
}

/** What every view of the page has dismissed. The back end keeps the failures until they are settled. */
const dismissals = new WeakMap<QueryClient, PageValue<ReadonlySet<string>>>()
/**
 * The value is created on first use and then reused, so views with the same query client see each
 * other's dismissals. Weak keys let it go together with its client.
 */
const dismissalsOf = (queryClient: QueryClient) =>
  dismissals.getOrInsertComputed(queryClient, () => createPageValue<ReadonlySet<string>>(new Set()))

/** A failure that comes again after another try is news. */
const dismissalKey = ({ failureId, failedAt }: TaskStartFailure) => `${failureId}@${failedAt}`

/** The sessions of a task that could not be started. `onSessionAppear` hears of the one that a new try has started. */
export function useTaskStartFailures(
  taskId: string,
  onSessionAppear?: (session: SessionRecord) => void,
): StartFailureCardModel[] {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const { data: failures = [] } = useTaskStartFailuresQuery(taskId)
  // Agents are needed only to name them on a card, so without failures they are not fetched. Until
  // they arrive the card shows the adapter id.
  const { data: agents } = useQuery({ ...agentsQuery(client), enabled: failures.length > 0 })
  const { mutateAsync: retryLaunch } = useRetryTaskLaunch({ failed: null })
  const dismissed = dismissalsOf(queryClient)
  const hidden = usePageValue(dismissed)
  // A second click comes before the first one was drawn.
  const started = useRef(new Set<string>())
  // The ref above answers at once within the same tick; this copy exists to draw the pending
  // state.
  const [startedIds, setStartedIds] = useState<ReadonlySet<string>>(new Set())
  const watchStarted = useSessionWatch(onSessionAppear)

  function mark(failureId: string, isStarted: boolean): void {
    if (isStarted) started.current.add(failureId)
    else started.current.delete(failureId)
    // React skips an update that passes the same object, so the changed set is copied.
    setStartedIds(new Set(started.current))
  }

  async function retry(failure: TaskStartFailure): Promise<void> {
    const { failureId, retrying } = failure
    // Both sources are asked: the back end knows of retries begun elsewhere, the ref of one begun
    // here that the query does not report yet.
    if (retrying || started.current.has(failureId)) return
    mark(failureId, true)
    const launchKey = crypto.randomUUID()
    // Watching starts before the request, since the session can be listed before the reply is in.
    const stopWatching = watchStarted(failure, launchKey)
    try {
      const { outcome } = await retryLaunch({ taskId, failureId, launchKey })
      // The watch stays on after a successful start, because the session may join the list later
      // than the reply.
      if (outcome === 'started') return
      stopWatching()
      if (outcome !== 'gone') return
      // The mark has to go before another retry can pass the check at the top, also for the retry
      // offered in the error toast below.
      mark(failureId, false)
      toast.error({ title: translate('taskDetail.startFailed.retryGone') })
    } catch (err) {
      stopWatching()
      mark(failureId, false)
      toast.error({
        title: translate('taskDetail.startFailed.retryError'),
        cause: err,
        actions: [{ label: translate('agent.retry'), effect: 'in-place', onClick: () => void retry(failure) }],
      })
    }
  }

  // Dismissals are matched by failure and time. With 'f@5' dismissed, the same failure at time 9
  // has the key 'f@9' and is shown again.
  return failures
    .filter((failure) => !hidden.has(dismissalKey(failure)))
    .map((failure) => ({
      failure,
      agentName: agents?.find(({ id }) => id === failure.adapterId)?.name ?? failure.adapterId,
      retry: failure.retrying || startedIds.has(failure.failureId) ? 'pending' : 'available',
      onRetry: () => void retry(failure),
      // A new set is built from the value as it is at the click, so dismissals made since this
      // render are kept.
      onDismiss: () => dismissed.set(new Set([...dismissed.read(), dismissalKey(failure)])),
    }))
}

/** Hands the session of a launch over as soon as it is among the others. */
function useSessionWatch(onAppear: ((session: SessionRecord) => void) | undefined) {
  const queryClient = useQueryClient()
  // The state initializer makes one watcher for the life of the component; the effect below
  // disposes of it, and of its watches, on unmount.
  const [watcher] = useState(() => createListAppearanceWatcher<SessionRecord>(queryClient, queryKeys.agentSessions()))
  useEffect(() => () => watcher.dispose(), [watcher])
  return ({ taskId, worktreeId }: TaskStartFailure, launchKey: string): (() => void) => {
    // Without a listener nothing is watched, yet the caller still gets a function it can call to
    // stop.
    if (!onAppear) return () => {}
    // It rules a session out only when the cached phase event belongs to this launch and names
    // another session. If the event for key 'k' names 's1', then 's2' is refused and 's1' passes.
    // With no event, one of another launch or one without a session id, task and worktree alone
    // decide.
    const isOfLaunch = ({ id }: SessionRecord) => {
      const told = queryClient.getQueryData<TaskLaunchPhaseEvent | null>(queryKeys.taskLaunchPhase(taskId))
      return told?.launchKey !== launchKey || told.sessionId === undefined || told.sessionId === id
    }
    const stop = watcher.watch(
      (session) => session.taskId === taskId && session.worktreeId === worktreeId && isOfLaunch(session),
      (session) => {
        // Stopping first makes sure that one launch hands over one session at most.
        stop()
        onAppear(session)
      },
      { byLaunchKey: true },
    )
    return stop
  }
}
