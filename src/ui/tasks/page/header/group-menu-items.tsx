/*
 * Fills a menu with the ways to group one task: a radio list of the groups with an entry for none,
 * then entries to edit the task's own group and to make a new one. Choosing in the list writes the
 * change from here through the mutation. Editing and creating are left to the callbacks, so
 * whoever renders this decides what they open.
 */
import { Pencil, Plus } from 'lucide-react'
import type { TaskGroup } from '#common/tasks/organising.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import {
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
} from '#ui/components/menus/dropdown-menu.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSetTaskGroup } from '#ui/work/tasks/task-groups.ts'

interface GroupMenuItemsProps {
  task: TaskSummary
  groups: readonly TaskGroup[]
  onCreate: () => void
  onEdit: (group: TaskGroup) => void
}

/** With which other tasks this one is kept together. */
export function GroupMenuItems({ task: { id, groupId = '' }, groups, onCreate, onEdit }: GroupMenuItemsProps) {
  const t = useTranslation()
  const { mutate: setGroup } = useSetTaskGroup()
  // Looked up in the full list, archived groups too, while the radio entries leave those out. A
  // task in an archived group therefore sees no entry checked, but can still edit that group.
  const own = groups.find((group) => group.id === groupId)
  return (
    <>
      <DropdownMenuRadioGroup
        value={groupId}
        onValueChange={(next) => setGroup({ taskIds: [id], groupId: next || null })}
      >
        <DropdownMenuRadioItem value="">{t('taskDetail.header.noGroup')}</DropdownMenuRadioItem>
        {groups
          .filter(({ archived }) => !archived)
          .map((group) => (
            <DropdownMenuRadioItem key={group.id} value={group.id}>
              {group.name}
            </DropdownMenuRadioItem>
          ))}
      </DropdownMenuRadioGroup>
      <DropdownMenuSeparator />
      {own && (
        <DropdownMenuItem handsOffFocus onSelect={() => onEdit(own)}>
          <Pencil aria-hidden />
          {t('taskGroup.menu.edit', { name: own.name })}
        </DropdownMenuItem>
      )}
      <DropdownMenuItem handsOffFocus onSelect={onCreate}>
        <Plus aria-hidden />
        {t('taskDetail.header.newGroup')}
      </DropdownMenuItem>
    </>
  )
}
