/*
 * Builds the menu of one resource together with the question that comes before its removal. The
 * hook gathers what the shell, the file actions, the note and the removal state offer, lays the
 * caller's handlers over them and has `resourceMenuSections` make the entries. Choosing removal
 * only calls `remove`; unless the caller took that over, the answer is given in `removeDialog`, so
 * the caller has to render that beside the menu.
 */
import { Trash2, Unlink } from 'lucide-react'
import type { ReactNode } from 'react'
import type { LinkResource, TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { useOutsideLink } from '#ui/foundation/links/use-outside-link.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useShellCapabilities } from '#ui/foundation/host/shell-capabilities.ts'
import { useTaskNote } from '#ui/work/tasks/notes.ts'
import { useRefreshTaskLinks } from '#ui/work/tasks/task-links.ts'
import { RemoveResourceConfirm, useResourceRemoval } from '#ui/tasks/dialogs/resources/use-resource-removal.tsx'
import { useTaskFileActions } from '#ui/tasks/dialogs/resources/use-task-file-actions.ts'
import type { MenuSection } from '#ui/work/menus/menu-section.ts'
import { resourceRemovalTexts } from '#ui/work/menus/sections/removal-texts.ts'
import { resourceMenuSections, type ResourceMenuHandlers } from './resource-menu-sections.ts'

export interface ResourceMenu {
  sections: readonly MenuSection[]
  hasMenu: boolean
  /** Asks before the resource is taken out of the task; nothing where the caller does that. */
  removeDialog: ReactNode
}

interface RemovalOptions {
  /** In place of the menu's own question. */
  onRemove?: () => void
  /** The question goes when the removal fails; else it stays for another try. */
  closesOnFailure?: boolean
}

/** What can be done with a resource of a task. `handlers` adds what the place around it can do. */
export function useResourceMenu(
  taskId: string,
  resource: TaskResourceRecord,
  handlers: Partial<ResourceMenuHandlers> = {},
  { onRemove, closesOnFailure = false }: RemovalOptions = {},
): ResourceMenu {
  const t = useTranslation()
  const linkTo = useOutsideLink()
  // A hook can't be called conditionally, so for anything but a note the task id is withheld
  // instead.
  const { data: note } = useTaskNote(resource.kind === 'note' ? taskId : undefined, resource.id)
  const fileActions = useTaskFileActions()
  const { editor: opensOutside } = useShellCapabilities()
  const removal = useResourceRemoval(taskId, { links: resource.kind === 'link', closesOnFailure })

  // The menu tells of a failure itself.
  const refreshing = useRefreshTaskLinks({ failed: null })
  // Hands on the promise of the mutation, so a failed refresh reaches the menu entry as a
  // rejection.
  const refreshLink = ({ id: bindingId }: LinkResource) => refreshing.mutateAsync({ taskId, bindingId, force: true })

  const texts = resourceRemovalTexts(t, resource)
  const isDestructive = texts.confirmVariant === 'destructive'
  // With an `onRemove` from the caller, the menu makes no removal request of its own, and so its
  // dialog isn't brought up from here.
  const remove = onRemove ?? (() => removal.request(resource))

  // The order of the spreads matters, as later ones win: `handlers` can replace the defaults
  // before it, such as `onOpenUrl`, and the removal comes last so that it also replaces an
  // `onRemove` within `handlers`. A link builds its removal entry from that callback, while the
  // other kinds take `removeItem`.
  const sections = resourceMenuSections(
    t,
    resource,
    {
      onOpenUrl: openExternalAddress,
      onRefreshLink: refreshLink,
      opensOutside,
      ...fileActions,
      ...handlers,
      ...((onRemove || removal.canRemove(resource)) && { onRemove: remove }),
    },
    {
      noteLink: linkTo('note', resource.id),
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
  // Sections without entries stay in the list, so its length doesn't tell whether there is a menu;
  // at least one section must have an item.
  return {
    sections,
    hasMenu: sections.some(({ items }) => items.length > 0),
    removeDialog: removal.target && (
      <RemoveResourceConfirm
        resource={removal.target.resource}
        archives={removal.archives}
        onClose={removal.close}
        onConfirm={removal.run}
      />
    ),
  }
}
