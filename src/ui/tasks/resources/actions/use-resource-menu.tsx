import { Trash2, Unlink } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { copyTextToClipboard } from '#ui/components/primitives/clipboard/clipboard.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRemovalPlanFor, useRunRemovalPlan } from '#ui/providers/previews/removal-plan.ts'
import { useTaskNote } from '#ui/tasks/data/notes.ts'
import { useSetTaskResourceState } from '#ui/tasks/data/task-resources.ts'
import type { MenuSection } from '#ui/tasks/menus/menu-section.ts'
import { resourceRemovalTexts } from '#ui/tasks/menus/sections/removal-texts.ts'
import { resourceMenuSections, type ResourceMenuHandlers } from './resource-menu-sections.ts'

export interface ResourceMenu {
  sections: readonly MenuSection[]
  hasMenu: boolean
  /** Asks before the resource is taken out of the task; nothing where the caller does that. */
  removeDialog: ReactNode
}

/** What can be done with a resource of a task. */
export function useResourceMenu(
  taskId: string,
  resource: TaskResourceRecord,
  handlers: ResourceMenuHandlers,
  onRemove?: () => void,
): ResourceMenu {
  const t = useTranslation()
  const { data: note } = useTaskNote(resource.kind === 'note' ? taskId : undefined, resource.id)
  const planLink = useRemovalPlanFor(taskId, resource.kind === 'link')
  const plan = resource.kind === 'link' ? planLink(resource) : undefined
  const runPlan = useRunRemovalPlan(taskId)
  const { mutateAsync: setState } = useSetTaskResourceState()
  const [isAsking, setAsking] = useState(false)
  const [isRemoving, setRemoving] = useState(false)

  const texts = resourceRemovalTexts(t, resource, { archives: plan !== undefined && plan.action !== 'delete' })
  const isDestructive = texts.confirmVariant === 'destructive'
  const remove = onRemove ?? (() => setAsking(true))

  async function confirm() {
    setRemoving(true)
    try {
      if (plan) await runPlan(plan)
      else await setState({ taskId, ids: [resource.id], state: 'removed' })
      setAsking(false)
    } catch {
      // The person was told, and may try again.
    } finally {
      setRemoving(false)
    }
  }

  const sections = resourceMenuSections(
    t,
    resource,
    {
      onCopyText: (text) => void copyTextToClipboard(text),
      ...handlers,
      // What a link's removal does isn't known before its host has said what it belongs to.
      ...((resource.kind !== 'link' || plan || onRemove) && { onRemove: remove }),
    },
    {
      noteContent: note?.type === 'markdown' ? note.content : undefined,
      removeItem: {
        id: 'remove-resource',
        type: 'action',
        label: texts.menuLabel,
        icon: isDestructive ? Trash2 : Unlink,
        handsOffFocus: true,
        onSelect: remove,
        ...(isDestructive && { variant: 'destructive' }),
      },
    },
  )
  return {
    sections,
    hasMenu: sections.some(({ items }) => items.length > 0),
    removeDialog: onRemove ? undefined : (
      <ConfirmDialog
        open={isAsking}
        title={texts.title}
        description={texts.warning ? `${texts.description} ${texts.warning}` : texts.description}
        confirmLabel={texts.confirmLabel}
        destructive={isDestructive}
        pending={isRemoving}
        onConfirm={() => void confirm()}
        onClose={() => setAsking(false)}
      />
    ),
  }
}
