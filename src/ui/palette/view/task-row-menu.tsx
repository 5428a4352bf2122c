import { Ellipsis } from 'lucide-react'
import { use, useState } from 'react'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '#ui/components/menus/dropdown-menu.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTaskActions } from '#ui/dashboard/lists/use-task-actions.tsx'
import { menuRequest, type MenuRequest } from '#ui/dashboard/menus/requests/menu-requests.ts'
import { TaskRowItems } from '#ui/dashboard/menus/task-row-items.tsx'
import { useDashboardRows } from '#ui/dashboard/model/dashboard-rows.ts'
import type { DashboardTaskRow } from '#ui/dashboard/model/task-rows.ts'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { dropdownMenuParts } from '#ui/tasks/menus/drawing/menu-kinds.ts'
import styles from './palette.module.css'
import { focusPaletteInput, HighlightContext } from './row-menu.tsx'

interface TaskRowMenuProps {
  /** Of the palette's row. */
  rowId: string
  taskId: string
  onOpen: () => void
  onClose: () => void
}

/** All that the dashboard's rows offer for a task, on the highlighted row and on a phone on each. */
export function TaskRowMenu({ rowId, taskId, ...handlers }: TaskRowMenuProps) {
  const [isOpen, setOpen] = useState(false)
  const isHighlighted = use(HighlightContext) === rowId
  const isPhone = useCompactLayout()
  const row = useDashboardRows()?.find(({ id }) => id === taskId)
  return row && (isHighlighted || isOpen || isPhone) ? (
    <OpenableMenu {...handlers} row={row} isOpen={isOpen} setOpen={setOpen} />
  ) : null
}

interface OpenableMenuProps extends Pick<TaskRowMenuProps, 'onOpen' | 'onClose'> {
  row: DashboardTaskRow
  isOpen: boolean
  setOpen: (isOpen: boolean) => void
}

function OpenableMenu({ row, isOpen, setOpen, onOpen, onClose }: OpenableMenuProps) {
  const t = useTranslation()
  const { toggleStar, toggleRead, stopAgents, restore } = useTaskActions(() => {})
  const ask = (kind: 'archive' | 'delete') => (rows: readonly DashboardTaskRow[]) => {
    onClose()
    menuRequest.set({ kind, tasks: rows.map(({ task }) => task) } satisfies MenuRequest)
  }
  return (
    <DropdownMenu open={isOpen} onOpenChange={setOpen}>
      <DropdownMenuTrigger asChild>
        <IconButton
          size="xs"
          data-palette-row-menu=""
          tabIndex={-1}
          label={t('task.actions.menu')}
          className={styles.rowMenu}
          onMouseDown={(event) => event.preventDefault()}
          onClick={(event) => {
            event.stopPropagation()
            // A press of the mouse has opened it already; this is the key.
            if (event.detail === 0) setOpen(true)
          }}
        >
          <Ellipsis aria-hidden />
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent
        align="end"
        // The palette would take the keys for its rows.
        onKeyDown={(event) => event.stopPropagation()}
        onCloseAutoFocus={focusPaletteInput}
      >
        <TaskRowItems
          rows={[row]}
          parts={dropdownMenuParts}
          landing={null}
          rowKeys={false}
          actions={{
            open: onOpen,
            preview: null,
            rename: null,
            star: toggleStar,
            toggleRead,
            stopAgents,
            restore,
            archive: ask('archive'),
            remove: ask('delete'),
            orderItems: () => null,
          }}
        />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
