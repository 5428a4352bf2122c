/*
 * Decides what a task's address shows: one of its sessions, a launch under way, the form to start
 * it, or a notice that it is gone. Open sessions, archived sessions, tasks and pending launches
 * load separately, so the order of the checks keeps a half-loaded state from passing for a missing
 * task. The session is picked from the address, and switching only changes the address. Without a
 * session, `TaskStart` gathers failures from several sources and chooses between the form and the
 * progress of the launch.
 */
import { skipToken, useQuery } from '@tanstack/react-query'
import { useNavigate, useParams, useSearch } from '@tanstack/react-router'
import { useEffect, useState } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskSpawnFailedEvent } from '#common/tasks/launch.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { usePendingPaneRequest } from '#ui/foundation/routes/pane-requests.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'
import { useArchivedSessionsForTask, useHasAgentSession } from '#ui/session/data/roster.ts'
import { recordOfArchived } from '#ui/session/resume/archived-session.tsx'
import { useTaskLaunchPhase } from '#ui/tasks/launch/launch-progress.ts'
import { usePendingLaunch } from '#ui/tasks/launch/pending-launches.ts'
import { PendingLaunchPane } from '#ui/tasks/launch/stage/pending-launch-view.tsx'
import { StartingStagePanel } from '#ui/tasks/launch/stage/starting-stage-panel.tsx'
import { FormPage, StartForm } from './form/start-form.tsx'
import { useLaunchTask } from './launcher/use-launch-task.ts'
import styles from './session-page.module.css'
import { GonePage, SessionPage } from './session-page.tsx'
import { useSessions, useTasks } from './sessions.ts'
import { StartLayout } from './start-layout.tsx'

/** One of a task's sessions; before it has any, how its start goes. */
export default function TaskDetailPage() {
  const t = useTranslation()
  const { app } = useBackendClient()
  const navigate = useNavigate()
  const { taskId } = useParams({ from: '/task-detail/$taskId' })
  const search = useSearch({ from: '/task-detail/$taskId' })
  const tasks = useTasks()
  const { data: allSessions, error } = useSessions()
  const task = tasks.data?.find(({ id }) => id === taskId)
  // Empty both while loading and when the task has none; `allSessions` is asked separately below
  // to tell the two apart.
  const sessions = allSessions?.filter((session) => session.taskId === taskId) ?? []
  // Gets undefined until the open sessions have loaded, so an open session is not looked for among
  // the archived ones too early.
  const archived = useArchivedSession(taskId, allSessions && search.session)
  // The session named in the address wins, open or archived. Otherwise it is the first of the
  // list, the one last written to: with [b, a] and an unknown id, b is shown.
  const session = sessions.find(({ id }) => id === search.session) ?? archived ?? sessions[0]

  // Replaces the history entry, so going back leaves the task instead of stepping through each
  // session looked at.
  const select = (id: string) =>
    void navigate({ to: '/task-detail/$taskId', params: { taskId }, search: { session: id }, replace: true })
  usePendingPaneRequest<'session'>(`session:${taskId}`, [], ({ sessionId }) => select(sessionId))
  // A boolean, so the effect runs when the task turns up or the id changes, and not each time the
  // list brings a new object for the same task.
  const exists = task !== undefined
  useEffect(() => {
    if (exists) logFailure('noting that a task was opened', app.noteTaskOpened(taskId))
  }, [app, taskId, exists])

  const pending = usePendingLaunch(taskId)

  function renderContent() {
    // Once there is a session it goes before everything else, even a failed query. The buttons are
    // sorted by creation on a copy, so they keep their places when someone writes, while
    // `sessions[0]` still means the last written to.
    if (session) {
      return (
        <SessionPage session={session} title={task?.name ?? session.label}>
          {sessions.length > 1 && (
            <div role="group" aria-label={t('start.sessions')} className={styles.sessions}>
              {sessions
                .toSorted((one, other) => one.createdAt.localeCompare(other.createdAt))
                .map(({ id, label }) => (
                  <Button
                    key={id}
                    variant="ghost"
                    size="xs"
                    aria-pressed={id === session.id}
                    onClick={() => select(id)}
                  >
                    {label}
                  </Button>
                ))}
            </div>
          )}
        </SessionPage>
      )
    }
    if (pending) return <PendingLaunchPane taskId={taskId} onLeave={() => void navigate({ to: '/dashboard' })} />
    // Waits for the sessions as well: with the task alone, one that already has sessions would
    // briefly show its start form. The key gives another task fresh state, so an opened form does
    // not carry over.
    if (task && allSessions) return <TaskStart key={task.id} task={task} />
    const failure = error ?? tasks.error
    if (failure) return <GonePage title={failure.message} />
    // Looks at fetching and not only at the first load: a task made a moment ago may be missing
    // from the cached list, and it is called gone only after the refetch has ended without it.
    return tasks.isFetching || !allSessions ? (
      <LoadingStatus label={t('common.loading')} />
    ) : (
      <GonePage title={t('start.task.gone')} />
    )
  }
  // Falls back to the task's id, which is the id of its row in the list as long as it has no
  // session.
  return <StartLayout shownId={session?.id ?? taskId}>{renderContent()}</StartLayout>
}

/** The task's session of that id, if it was put away. It can be read, and brought back. */
function useArchivedSession(taskId: string, sessionId: string | undefined): SessionRecord | undefined {
  const isListed = useHasAgentSession(sessionId ?? '')
  // Archived sessions and agents are asked for only when the address names a session that is not
  // listed, so an ordinary visit costs neither request.
  const enabled = sessionId !== undefined && !isListed
  const { sessions } = useArchivedSessionsForTask(taskId, { enabled })
  const { data: agents } = useQuery({ ...agentsQuery(useBackendClient()), enabled })
  // Checked again here, because a disabled query can still hand out what is in the cache.
  const archived = enabled ? sessions.find((session) => session.sessionId === sessionId) : undefined
  return archived && recordOfArchived(archived, agents?.find(({ id }) => id === archived.adapterId)?.name ?? '')
}

function TaskStart({ task }: { task: TaskSummary }) {
  const t = useTranslation()
  const { app } = useBackendClient()
  const launch = useLaunchTask()
  const [isChoosing, setChoosing] = useState(false)
  // Never fetches by itself: `skipToken` only subscribes to the cache entry, which other code
  // fills when a failure is reported.
  const { data: heard } = useQuery<TaskSpawnFailedEvent | null>({
    queryKey: queryKeys.taskSessionSpawnFailure(task.id),
    queryFn: skipToken,
  })
  const { data: kept } = useQuery({
    queryKey: queryKeys.taskStartFailures(task.id),
    queryFn: () => app.getTaskStartFailures(task.id),
  })
  // From the nearest source to the farthest: this page's own attempt, then a failure heard while
  // open, then the last one stored. The stored one is passed over when the task has a launch
  // session, so an old failure does not cover a launch that is under way.
  const failure = launch.failure ?? heard ?? (task.hasLaunchSession ? undefined : kept?.at(-1))
  const phase = useTaskLaunchPhase(task.id)
  // With a launch session and no failure the progress is shown, until the person asks to start
  // anew.
  const showsForm = isChoosing || failure !== undefined || !task.hasLaunchSession

  const draft = sessionDrafts.draftOf(`task-start:${task.id}`)
  // The task's prompt is offered after a failure, on a fresh choice or for a task marked as not
  // started. During a launch it is held back, so a draft emptied by sending is not filled again.
  const offersPrompt =
    showsForm && !launch.isPending && (failure !== undefined || isChoosing || task.notStarted === true)
  // Waits for the stored draft: before it has loaded, the text may look empty and the task's
  // prompt would be put over what the person had written. Any text already there is left alone.
  useEffect(() => {
    if (!offersPrompt) return
    void draft.loaded.then(() => draft.read().text === '' && draft.setText(task.prompt, { shown: true }))
  }, [draft, offersPrompt, task.prompt])

  return (
    <FormPage heading={task.name}>
      {showsForm ? (
        <StartForm
          draft={draft}
          source={failure}
          folder="given"
          failure={failure}
          isStarting={launch.isPending}
          onStart={async (values) => {
            // The form closes only after the start has ended without throwing; until then
            // `isChoosing` keeps it and its values on screen.
            await launch.start(values, task.id)
            setChoosing(false)
          }}
        />
      ) : (
        <>
          {task.prompt && <p className={styles.prompt}>{task.prompt}</p>}
          <StartingStagePanel taskId={task.id} phase={phase} surface="raised" />
          {/* A page that opened after the launch began to wait for a sign-in has not heard of it. */}
          <Button variant="ghost" size="sm" className={styles.late} onClick={() => setChoosing(true)}>
            {t('start.task.startAnew')}
          </Button>
        </>
      )}
    </FormPage>
  )
}
