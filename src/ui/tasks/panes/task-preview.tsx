/*
 * Draws one pane about a task: the list of what it holds, its links, or a single resource. The
 * pane record names the task and the target, three queries bring the task, its resources and its
 * sessions, and `drawTarget` picks the body once they have answered. Steps to another target run
 * through `openTarget`, which hands the same pane record on with the new target and its title.
 * Closing goes back one level: from the links or a resource to the list, and from the list out
 * through `onClose`.
 */
import { useId, useEffect } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { WorktreeSwitcher } from '#ui/changes/worktrees/switcher/worktree-switcher.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { requestChanges } from '#ui/work/git/open-changes-here.ts'
import { useShowTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTaskSessions } from '#ui/session/data/roster.ts'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'
import { useTask } from '#ui/work/tasks/tasks.ts'
import { TaskAddResourceDialog, useAddResourceDialog } from '#ui/tasks/dialogs/add/task-add-resource-dialog.tsx'
import type { OpenChanges } from '#ui/work/git/changes-views.ts'
import { DetailEmptyState } from '#ui/tasks/resources/detail/detail-frame.tsx'
import { LinksPane } from './bodies/links-pane.tsx'
import { ResourcePane } from './bodies/resource-pane.tsx'
import { ResourcesListPane } from './bodies/resources-list-pane.tsx'
import { TaskSummaryLine } from './chips/task-summary-line.tsx'
import { focusIntoPane } from './focus-into-pane.ts'
import { PreviewPaneHost } from './preview-host.tsx'
import { PreviewPaneRegion, PreviewCloseButton, type PaneControl } from './pane-controls.tsx'
import styles from './panes.module.css'
import { findShownResource, previewPaneTitle } from './preview-pane-title.ts'
import { openPreviewTarget, type PreviewPaneRecord, type PreviewTarget } from './preview-panes.ts'
import { TaskPromptBlock } from './task-prompt-block.tsx'
import { TaskRelatedList } from './task-related-list.tsx'
import { TaskSessionList } from './task-session-list.tsx'
import { TaskWorktreeList } from './worktrees/task-worktree-list.tsx'

/** What a task holds. The pages of its browser are no part of that. */
export type TaskPreviewTarget = Exclude<PreviewTarget, { kind: 'browser' }>

interface TaskPreviewProps {
  /**
   * The narrowed target keeps the browser's pages out at compile time, so the `default` branch in
   * `drawTarget` has only targets left that are looked up as a resource.
   */
  pane: PreviewPaneRecord & { target: TaskPreviewTarget }
  /** The person leaves the list of all that the task holds. */
  onClose: () => void
  /**
   * A session is no target of this pane, so its record goes up to the caller instead of through
   * `openTarget`.
   */
  onOpenSession: (session: SessionRecord) => void
}

/** What a task holds, and each of these things by itself. */
export function TaskPreview({ pane, onClose, onOpenSession }: TaskPreviewProps) {
  const t = useTranslation()
  const showTask = useShowTask()
  const { itemId: taskId, openStamp, target, reveal } = pane
  // `id` marks the pane's element, which the effect below looks up to move the focus; `titleId`
  // ties the region to its heading. A body that leaves out `id` would get no focus when it opens.
  const [id, titleId] = [useId(), useId()]
  const { data: task } = useTask(taskId)
  const { data: resources } = useTaskResources(taskId)
  const { data: sessions } = useTaskSessions(taskId)
  const adding = useAddResourceDialog()

  // A pane that the last page had open takes the focus from nobody.
  useEffect(() => (openStamp > 0 ? focusIntoPane({ elementId: id, preferPrimary: false }) : undefined), [id, openStamp])
  // The title can be needed before the resources have come, for instance when the pane is closed
  // early; an empty list stands in for them then.
  const openTarget = (next: PreviewTarget) => openPreviewTarget(pane, next, previewPaneTitle(next, t, resources ?? []))
  const isList = target.kind === 'resources'
  const close = () => {
    // What was opened from the list of resources leads back there.
    if (isList) onClose()
    else openTarget({ kind: 'resources' })
  }
  // The close control and the Escape key share `close`, so both lead back the same way. With the
  // links open, the first Escape shows the list and the second calls `onClose`.
  const control: PaneControl = { narrow: !isList, shortcutShown: true, onClose: close }
  const shared = { taskId, id, titleId, control }
  // Only the id goes into the target. The record is looked up again on each draw, so the pane
  // follows changes to the resource and notices when it is gone.
  const open = ({ id: resourceId }: TaskResourceRecord) => openTarget({ kind: 'resource', resourceId })

  // Shows the task's own page first and then asks for the changes there, so that a resource pane
  // needs to know only the origin, not the route.
  const openChanges: OpenChanges = (origin) => {
    showTask({ taskId, taskPageOnly: true })
    requestChanges({ taskId, origin })
  }

  // Gives nothing when the target's resource isn't found, for instance after it was removed while
  // its pane stood open. The `??` below then puts an empty state in its place, with a close button
  // that leads back to the list.
  function drawTarget() {
    // `undefined` means that the task is still being read, while `null` is an answer and goes on:
    // the list then leaves out the prompt and the related tasks. Empty lists of resources or
    // sessions pass as well, since an empty array is truthy.
    if (!resources || !sessions || task === undefined) return <LoadingStatus label={t('common.loading')} />
    switch (target.kind) {
      // The worktree rows reach `openTarget` through the `PreviewPaneHost` around them rather than
      // through props; without that host they couldn't open anything in this pane.
      case 'resources':
        return (
          <ResourcesListPane
            {...shared}
            title={t('taskPreview.resources')}
            onAddResource={() => adding.open('kinds')}
            onOpen={open}
          >
            {task?.prompt && <TaskPromptBlock prompt={task.prompt} />}
            <TaskSummaryLine taskId={taskId} resources={resources} onOpenLinks={() => openTarget({ kind: 'links' })} />
            <PreviewPaneHost open={openTarget}>
              <TaskWorktreeList task={task} resources={resources} sessions={sessions} />
            </PreviewPaneHost>
            <TaskSessionList sessions={sessions} resources={resources} onOpen={onOpenSession} />
            {task && <TaskRelatedList task={task} />}
          </ResourcesListPane>
        )
      case 'links':
        return <LinksPane {...shared} resources={resources} focusId={target.linkKey} revealRequest={reveal} />
      default: {
        const resource = findShownResource(target, resources)
        return (
          resource && (
            <ResourcePane
              {...shared}
              resource={resource}
              taskResources={resources}
              onOpenChanges={openChanges}
              worktreeSwitcher={
                <WorktreeSwitcher
                  taskId={taskId}
                  worktrees={resources.filter((each) => each.kind === 'worktree')}
                  displayedId={resource.id}
                  onPick={open}
                />
              }
            />
          )
        )
      }
    }
  }
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys come from the controls in it
    <div
      className={styles.preview}
      onKeyDown={(event) => {
        // A control inside that has used Escape for itself, such as an open menu, marks the event
        // as handled, and the pane stays as it is. The pane marks it in turn, so that a handler
        // further out which heeds the mark doesn't close something too. Keys from the add dialog
        // also bubble to here, as it is a child of this element.
        if (event.key !== 'Escape' || event.defaultPrevented) return
        event.preventDefault()
        close()
      }}
    >
      {drawTarget() ?? (
        <PreviewPaneRegion id={id} labelledBy={titleId} control={control}>
          <DetailEmptyState actions={<PreviewCloseButton {...control} />} />
        </PreviewPaneRegion>
      )}
      <TaskAddResourceDialog taskId={taskId} dialog={adding} />
    </div>
  )
}
