/*
 * Takes the task id from the route and the wanted view from the search, loads the task and its
 * resources, and gives the worktrees among them to ChangesReview. A loading status stands in until
 * there is a task and an origin to show. A task that is null, or resources without a usable
 * worktree, lead to a notice instead.
 */
import { useParams, useSearch } from '@tanstack/react-router'
import { FileX } from 'lucide-react'
import { useEffect, useMemo } from 'react'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import type { DiffViewState } from '#ui/foundation/helpers/diff-view-state.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'
import { useTask } from '#ui/work/tasks/tasks.ts'
import { toChangesWorktree } from '../data/changes-worktree.ts'
import { ChangesReview } from './changes-review.tsx'
import type { ChangesWindowSearch } from './changes.search.ts'
import styles from './overlay.module.css'

/** The changes of a task in a window of their own. */
export default function ChangesPage() {
  const t = useTranslation()
  const { taskId = '' } = useParams({ strict: false })
  const { origin: asked, session }: ChangesWindowSearch = useSearch({ strict: false })
  const { data: task, error } = useTask(taskId)
  const resources = useTaskResources(taskId)
  // Worktrees that toChangesWorktree yields nothing for drop out here, so the list can be empty
  // although the task has worktree resources.
  const worktrees = useMemo(
    () =>
      (resources.data ?? [])
        .filter((resource): resource is WorktreeResource => resource.kind === 'worktree')
        .flatMap((resource) => toChangesWorktree(resource) ?? []),
    [resources.data],
  )
  const firstId = worktrees[0]?.resourceId
  // The search wins. Without an origin there, the view begins with the uncommitted changes of the
  // first worktree and no file selected.
  const origin = useMemo(
    (): DiffViewState | undefined =>
      asked ??
      (firstId === undefined ? undefined : { worktreeResourceId: firstId, scope: { kind: 'working' }, selection: [] }),
    [asked, firstId],
  )
  const name = task?.name
  useEffect(() => {
    if (name) document.title = name
  }, [name])

  const host = getHostBridge()?.window
  const failure = error ?? resources.error
  // Null means that the task is gone, while undefined still counts as loading below.
  const isGone = task === null
  // firstId is also undefined while the resources load, so their data is checked first. A failure
  // counts only without data: a failed reread leaves the worktrees on screen.
  if (isGone || (resources.data && firstId === undefined) || (failure && !resources.data)) {
    return (
      <div className={styles.notice}>
        <FileX aria-hidden />
        <p role="alert">
          {isGone ? t('changesWindow.taskGone') : resources.data ? t('changesWindow.noWorktree') : failure?.message}
        </p>
        {host?.close && <Button onClick={() => host.close?.()}>{t('changesWindow.close')}</Button>}
      </div>
    )
  }
  if (!origin || !task || firstId === undefined) return <LoadingStatus label={t('changesWindow.loading')} />
  return (
    <ChangesReview
      taskId={taskId}
      origin={origin}
      sessionId={session}
      worktrees={worktrees}
      presentation="window"
      onClose={host?.close && (() => host.close?.())}
    />
  )
}
