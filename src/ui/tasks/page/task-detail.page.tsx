import { useNavigate, useParams, useRouter, useSearch } from '@tanstack/react-router'
import { memo, use, useCallback, useEffect, useMemo, type ComponentProps } from 'react'
import { KeptViews } from '#ui/components/panes/kept-views.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { LaunchPageHeader } from './header/launch-page-header.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { KeptViewContext, useEndsWithView } from '#ui/foundation/kept-view.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Mascot } from '#ui/components/mascot/mascot.tsx'
import { CrashBoundary } from '#ui/shell/frame/crash-boundary.tsx'
import { renderCrashFallback } from '#ui/shell/frame/crash-fallback.tsx'
import { usePendingLaunch } from '#ui/tasks/launch/pending-launches.ts'
import { PendingLaunchPane } from '#ui/tasks/launch/stage/pending-launch-view.tsx'
import { useTask, useTasks } from '#ui/work/tasks/tasks.ts'
import { FileOverlayHost } from '../resources/files/file-overlay.tsx'
import { forgetLayoutsExcept } from './layout/page-layout.ts'
import { TaskDetailView } from './task-detail-view.tsx'
import styles from './page.module.css'

interface TaskViewProps extends Omit<ComponentProps<typeof TaskDetailView>, 'task'> {
  taskId: string
}

/** Drawn anew only for what is new of its task. */
const TaskView = memo(({ taskId, search, onAddressShown, onLeave }: TaskViewProps) => {
  const { data: task } = useTask(taskId)
  const { isShown } = use(KeptViewContext)
  if (!task) return null
  return (
    <FileOverlayHost>
      <TaskDetailView
        task={task}
        search={search}
        // The page may only find out once the person is elsewhere.
        onAddressShown={() => isShown.read() && onAddressShown()}
        onLeave={() => isShown.read() && onLeave()}
      />
    </FileOverlayHost>
  )
})

/** Whoever comes back finds it built anew. */
function CrashedTask({ error }: { error: unknown }) {
  useEndsWithView(true)
  return renderCrashFallback(error)
}
const renderCrashedTask = (error: unknown) => <CrashedTask error={error} />

/** A task; before it is one, how its launch goes. */
export default function TaskDetailPage() {
  const t = useTranslation()
  const { app } = useBackendClient()
  const router = useRouter()
  const navigate = useNavigate()
  const { taskId } = useParams({ from: '/task-detail/$taskId' })
  const search = useSearch({ from: '/task-detail/$taskId' })
  const { data: tasks } = useTasks()
  const pending = usePendingLaunch(taskId)
  // Before that, the back end doesn't know it.
  const { data: task, error, refetch } = useTask(pending ? undefined : taskId)
  const goBack = useCallback(() => void navigate({ to: '/dashboard' }), [navigate])

  /**
   * Takes all but the task from the address, so that a reload or a step back shows what the person has left open, and
   * the same address can be followed again.
   */
  const nameTaskAlone = useCallback(() => {
    const { pathname, maskedLocation } = router.latestLocation
    // The person is on the way elsewhere, or in the settings over the page.
    if (maskedLocation || pathname !== router.state.location.pathname) return
    void navigate({ to: '/task-detail/$taskId', params: true, search: {}, replace: true })
  }, [router, navigate])

  const isThere = Boolean(task)
  useEffect(() => {
    if (isThere) logFailure('noting that a task was opened', app.noteTaskOpened(taskId))
  }, [app, taskId, isThere])
  const isRead = tasks !== undefined
  useEffect(() => {
    if (isRead) forgetLayoutsExcept(new Set(tasks.map(({ id }) => id)))
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- once is enough
  }, [isRead])

  const taskIds = useMemo(() => new Set(tasks?.map(({ id }) => id)), [tasks])
  if (task) {
    return (
      <KeptViews shownId={taskId} ids={taskIds}>
        <CrashBoundary fallback={renderCrashedTask}>
          <TaskView taskId={taskId} search={search} onAddressShown={nameTaskAlone} onLeave={goBack} />
        </CrashBoundary>
      </KeptViews>
    )
  }
  if (pending) {
    return (
      <div className={styles.launching}>
        <LaunchPageHeader launch={pending.launch} onBack={goBack} />
        <PendingLaunchPane taskId={taskId} onLeave={goBack} />
      </div>
    )
  }
  if (task === null) {
    return (
      <div className={styles.missing}>
        {/* Nothing is on its way here. */}
        <Mascot mood="wistful" size={112} reducedMotion />
        <h1>{t('task.notFound')}</h1>
        <p>{t('orv.empty.taskMissing.line')}</p>
        <Button onClick={goBack}>{t('task.notFound.back')}</Button>
      </div>
    )
  }
  if (error) {
    return (
      <div className={styles.missing}>
        <p role="alert">{error.message}</p>
        <Button onClick={() => void refetch()}>{t('agent.retry')}</Button>
      </div>
    )
  }
  return (
    <div className={styles.missing}>
      <LoadingStatus label={t('task.loading')} />
      <p>{t('orv.empty.taskMissing.line')}</p>
    </div>
  )
}
