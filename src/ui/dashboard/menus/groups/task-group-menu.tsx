/*
 * Renders the menu entries for one task group and a button that opens them in a dropdown. The
 * entries get their item and separator components from the caller, so the list itself isn't tied
 * to one kind of menu. Moving, archiving and restoring are sent as soon as they are chosen.
 * Editing and deleting only put a request into the shared `menuRequest` value, and the form or
 * question is drawn from there, outside the menu.
 */
import { Archive, ArchiveRestore, ArrowDown, ArrowUp, Ellipsis, Pencil, Trash2 } from 'lucide-react'
import type { TaskGroup } from '#common/tasks/organising.ts'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '#ui/components/menus/dropdown-menu.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTaskGroups, useUpdateTaskGroup } from '#ui/work/tasks/task-groups.ts'
import { useTasks } from '#ui/work/tasks/tasks.ts'
import { groupReorderAnchor } from '#ui/tasks/dialogs/groups/group-order.ts'
import { dropdownMenuParts, type MenuParts } from '#ui/components/menus/menu-kinds.ts'
import styles from '#ui/components/menus/menu-labels.module.css'
import { groupHeading, menuRequest } from '#ui/work/menus/menu-requests.ts'
import { useMoveTaskGroup } from './group-changes.ts'

interface TaskGroupItemsProps {
  group: TaskGroup
  parts: MenuParts
}

/** What can be done with a group of tasks as such. */
export function TaskGroupItems({ group, parts: { Item, Separator } }: TaskGroupItemsProps) {
  const t = useTranslation()
  const { data: all = [] } = useTaskGroups()
  const move = useMoveTaskGroup()
  const { mutate: update } = useUpdateTaskGroup()
  // A group without tasks counts as done, and so does one whose tasks are all archived.
  const isDone = !useTasks().data?.some(({ groupId, status }) => groupId === group.id && status !== 'archived')
  // Archived groups have no place in the order, so neighbours, positions and the count are taken
  // from the others alone.
  const ids = all.filter(({ archived }) => !archived).map(({ id }) => id)
  // It is -1 for an archived group, which fails both tests below and so hides both moves.
  const place = ids.indexOf(group.id)
  // `index` is the wanted place in `ids`, from 0, while the announced position starts at 1. With
  // the ids a, b, c, moving c up calls this with 1 and announces position 2 of 3. Without an
  // anchor nothing is sent or announced.
  const moveTo = (index: number) => {
    const anchor = groupReorderAnchor(ids, group.id, index)
    if (anchor) void move({ groupId: group.id, name: group.name, anchor, position: index + 1, count: ids.length })
  }
  return (
    <>
      <Item
        handsOffFocus
        onSelect={() => menuRequest.set({ kind: 'group', target: { group }, anchor: groupHeading(group.id) })}
      >
        <Pencil aria-hidden />
        {t('taskGroup.menu.edit', { name: group.name })}
      </Item>
      {place > 0 && (
        <Item onSelect={() => moveTo(place - 1)}>
          <ArrowUp aria-hidden />
          {t('taskGroup.menu.moveUp')}
        </Item>
      )}
      {place >= 0 && place < ids.length - 1 && (
        <Item onSelect={() => moveTo(place + 1)}>
          <ArrowDown aria-hidden />
          {t('taskGroup.menu.moveDown')}
        </Item>
      )}
      <Separator />
      {group.archived ? (
        <Item onSelect={() => update({ groupId: group.id, archived: false })}>
          <ArchiveRestore aria-hidden />
          {t('taskGroup.menu.restore')}
        </Item>
      ) : (
        // A group whose tasks somebody still works on would stay where it is.
        isDone && (
          <Item onSelect={() => update({ groupId: group.id, archived: true })}>
            <Archive aria-hidden />
            {t('taskGroup.menu.archive')}
          </Item>
        )
      )}
      <Item variant="destructive" handsOffFocus onSelect={() => menuRequest.set({ kind: 'delete-group', group })}>
        <Trash2 aria-hidden />
        {t('taskGroup.menu.delete')}
      </Item>
    </>
  )
}

interface TaskGroupMenuButtonProps {
  group: TaskGroup
  tabIndex: number | undefined
}

/**
 * The parts handed to the items have to be of the same kind as the content around them, here the
 * dropdown's.
 */
export function TaskGroupMenuButton({ group, tabIndex }: TaskGroupMenuButtonProps) {
  const t = useTranslation()
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton
          size="xs"
          tabIndex={tabIndex}
          label={t('taskGroup.menu.label', { name: group.name })}
          data-task-group-menu={group.id}
        >
          <Ellipsis aria-hidden />
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className={styles.groupMenu}>
        <TaskGroupItems group={group} parts={dropdownMenuParts} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
