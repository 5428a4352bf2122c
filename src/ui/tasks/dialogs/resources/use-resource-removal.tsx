import { useState } from 'react'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRemovalPlanFor, useRunRemovalPlan, type RemovalPlan } from '#ui/providers/previews/removal-plan.ts'
import { useDeleteTaskNote } from '#ui/work/tasks/notes.ts'
import { useRemoveFsResource } from '#ui/work/tasks/task-resources.ts'
import { useRemoveTaskWorktree } from '#ui/work/tasks/task-worktrees.ts'
import { resourceRemovalTexts } from '#ui/work/menus/sections/removal-texts.ts'

interface RemovalTarget {
  resource: TaskResourceRecord
  /** Only a link has one. */
  plan: RemovalPlan | undefined
}

export interface ResourceRemoval {
  target: RemovalTarget | undefined
  /** The link is put away, so that the task doesn't find it again. */
  archives: boolean
  /** How a link is removed isn't known before its host has said what it belongs to. */
  canRemove: (resource: TaskResourceRecord) => boolean
  request: (resource: TaskResourceRecord) => void
  close: () => void
  /** Rejects when it fails, once the person was told. */
  run: () => Promise<void>
}

/** Takes one thing out of a task, once the person has agreed. A worktree stays on the disk. */
export function useResourceRemoval(
  taskId: string,
  { links, closesOnFailure }: { links: boolean; closesOnFailure: boolean },
): ResourceRemoval {
  const [target, setTarget] = useState<RemovalTarget>()
  const planFor = useRemovalPlanFor(taskId, links)
  const runPlan = useRunRemovalPlan(taskId)
  const { mutateAsync: removeFsResource } = useRemoveFsResource()
  const { mutateAsync: removeWorktree } = useRemoveTaskWorktree()
  const { mutateAsync: deleteNote } = useDeleteTaskNote()
  const planOf = (resource: TaskResourceRecord) => (resource.kind === 'link' ? planFor(resource) : undefined)
  const canRemove = (resource: TaskResourceRecord) => resource.kind !== 'link' || planOf(resource) !== undefined

  async function remove({ resource, plan }: RemovalTarget): Promise<unknown> {
    switch (resource.kind) {
      case 'link':
        return plan && runPlan(plan)
      case 'note':
        return deleteNote({ taskId, noteId: resource.id })
      case 'worktree':
        return removeWorktree({ taskId, worktreeId: resource.worktreeId })
      case 'folder':
        return removeFsResource({ taskId, resourceId: resource.resourceId })
      case 'file':
        return removeFsResource({ taskId, resourceId: resource.resourceId, deleteOwned: resource.owned })
    }
  }
  const close = () => setTarget(undefined)
  return {
    target,
    archives: target?.plan !== undefined && target.plan.action !== 'delete',
    canRemove,
    request: (resource) => canRemove(resource) && setTarget({ resource, plan: planOf(resource) }),
    close,
    async run() {
      try {
        if (target) await remove(target)
      } catch (err) {
        if (closesOnFailure) close()
        throw err
      }
      close()
    },
  }
}

interface RemoveResourceConfirmProps {
  resource: TaskResourceRecord
  archives: boolean
  onClose: () => void
  onConfirm: () => Promise<void>
}

/** Says what is lost, if anything, before something leaves its task. */
export function RemoveResourceConfirm({ resource, archives, onClose, onConfirm }: RemoveResourceConfirmProps) {
  const t = useTranslation()
  const [isRunning, setRunning] = useState(false)
  const { title, description, warning, confirmLabel, confirmVariant } = resourceRemovalTexts(t, resource, { archives })
  return (
    <ConfirmDialog
      open
      title={title}
      description={description}
      warning={warning}
      confirmLabel={confirmLabel}
      destructive={confirmVariant === 'destructive'}
      pending={isRunning}
      onClose={onClose}
      onConfirm={() => {
        setRunning(true)
        // The person was told.
        onConfirm().catch(() => setRunning(false))
      }}
    />
  )
}
