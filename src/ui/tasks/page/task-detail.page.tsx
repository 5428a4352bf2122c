import { useNavigate, useParams, useRouter, useSearch } from '@tanstack/react-router'
import { useEffect } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { LaunchPageHeader } from '#ui/dashboard/lists/rows/launch-page-header.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Mascot } from '#ui/components/mascot/mascot.tsx'
import { usePendingLaunch } from '#ui/tasks/launch/pending-launches.ts'
import { PendingLaunchPane } from '#ui/tasks/launch/stage/pending-launch-view.tsx'
import { useTask, useTasks } from '../data/tasks.ts'
import { FileOverlayHost } from '../resources/files/file-overlay.tsx'
import { forgetLayoutsExcept } from './layout/page-layout.ts'
import { TaskDetailView } from './task-detail-view.tsx'
import styles from './page.module.css'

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
  const goBack = () => void navigate({ to: '/dashboard' })

  /** So that a reload or a step back shows what the person has left open, and the same address can be followed again. */
  function nameTaskAlone() {
    const { pathname, maskedLocation } = router.latestLocation
    // The person is on the way elsewhere, or in the settings over the page.
    if (maskedLocation || pathname !== router.state.location.pathname) return
    void navigate({ to: '/task-detail/$taskId', params: { taskId }, search: {}, replace: true })
  }

  const isThere = Boolean(task)
  useEffect(() => {
    if (isThere) logFailure('noting that a task was opened', app.noteTaskOpened(taskId))
  }, [app, taskId, isThere])
  const isRead = tasks !== undefined
  useEffect(() => {
    if (isRead) forgetLayoutsExcept(new Set(tasks.map(({ id }) => id)))
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- once is enough
  }, [isRead])

  if (task) {
    return (
      <FileOverlayHost key={taskId}>
        <TaskDetailView task={task} search={search} onAddressShown={nameTaskAlone} onLeave={goBack} />
      </FileOverlayHost>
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
