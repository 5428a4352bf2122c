import { useEffect, useEffectEvent, useState, type ReactNode } from 'react'
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from '#ui/components/menus/context-menu.tsx'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTaskGroups } from '#ui/work/tasks/task-groups.ts'
import { contextMenuParts } from '#ui/components/menus/menu-kinds.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { TaskGroupItems } from './groups/task-group-menu.tsx'
import { menuRequest } from '#ui/work/menus/menu-requests.ts'
import { TaskRowItems, type MenuLanding, type TaskRowActions } from './task-row-items.tsx'

type Rows = readonly DashboardTaskRow[]

interface TaskListMenuProps {
  /** The rows that a press on this one is for: all that are picked, if it is among them. */
  targetsOf: (rowId: string) => Rows
  landing: MenuLanding | null
  actions: TaskRowActions
  onClose: () => void
  /** A form has gone, and with it perhaps the focus. */
  onFormClosed: () => void
  children: ReactNode
}

const rowIdOf = (target: EventTarget) =>
  target instanceof Element ? target.closest('[data-stage-card]')?.getAttribute('data-stage-card') : undefined

/** As a secondary click on the row does. `below`: the button that asks for it. */
export function openRowMenu(rowId: string, below?: Element): void {
  const row = document.querySelector(`[data-stage-card="${CSS.escape(rowId)}"]`)
  const { left = 0, bottom = 0 } = (below ?? row)?.getBoundingClientRect() ?? {}
  row?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, clientX: left, clientY: bottom }))
}

const groupIdOf = (target: EventTarget) =>
  target instanceof Element
    ? target.closest('[data-own]')?.querySelector('[data-task-group-menu]')?.getAttribute('data-task-group-menu')
    : undefined

/** One menu for all rows of a list and for the person's own groups, by a secondary click, a long press or a key. */
export function TaskListMenu({ targetsOf, landing, actions, onClose, onFormClosed, children }: TaskListMenuProps) {
  const { data: groups = [] } = useTaskGroups()
  const hasForm = usePageValue(menuRequest) !== null
  const formClosed = useEffectEvent(onFormClosed)
  useEffect(() => {
    if (hasForm) return () => void setTimeout(formClosed)
  }, [hasForm])
  const find = (target: EventTarget) => {
    const groupId = groupIdOf(target)
    return { rows: targetsOf(rowIdOf(target) ?? ''), group: groups.find(({ id }) => id === groupId) }
  }
  const [found, setFound] = useState<ReturnType<typeof find>>({ rows: [], group: undefined })
  const isNothing = (target: EventTarget) => {
    const { rows, group } = find(target)
    return target instanceof HTMLInputElement || (rows.length === 0 && !group)
  }
  return (
    <ContextMenu onOpenChange={(open) => !open && onClose()}>
      <ContextMenuTrigger
        asChild
        disabled={({ target }) => isNothing(target)}
        onContextMenu={({ target }) => setFound(find(target))}
        onPointerDown={({ target, pointerType }) => pointerType !== 'mouse' && setFound(find(target))}
      >
        <div style={{ display: 'contents' }}>{children}</div>
      </ContextMenuTrigger>
      <ContextMenuContent>
        {found.group ? (
          <TaskGroupItems group={found.group} parts={contextMenuParts} />
        ) : (
          <TaskRowItems rowKeys rows={found.rows} parts={contextMenuParts} landing={landing} actions={actions} />
        )}
      </ContextMenuContent>
    </ContextMenu>
  )
}
