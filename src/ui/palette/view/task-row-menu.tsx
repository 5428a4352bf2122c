/*
 * Gives a palette row a menu of actions for its task. The outer component decides whether the menu
 * is drawn at all, from the highlight, the layout, its open state and the dashboard's rows. The
 * inner one draws the button and its menu, with the answers to what the task asks, if anything,
 * above the general actions. When the menu closes, the focus goes back to the palette's input,
 * unless the closing event was already handled.
 */
import { Ellipsis } from 'lucide-react'
import { use, useState } from 'react'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuGroup,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { TaskActionItems } from '#ui/dashboard/menus/task-action-items.tsx'
import { dropdownMenuParts } from '#ui/components/menus/menu-kinds.ts'
import { useDashboardRows } from '#ui/tasks/rows/dashboard-rows.ts'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { AnswerItems } from './answer-buttons.tsx'
import type { PaletteFrame } from './frame.ts'
import styles from './palette.module.css'
import { focusPaletteInput, HighlightContext } from './row-menu.tsx'

interface TaskRowMenuProps {
  /** The id of the palette's row. */
  rowId: string
  taskId: string
  answers: PaletteFrame['answers']
  onOpen: () => void
  /**
   * Passed to the task actions as their onLeave. Closing the menu alone doesn't call it.
   */
  onClose: () => void
}

/** All that the dashboard's rows offer for a task, on the highlighted row and on a phone on each. */
export function TaskRowMenu({ rowId, taskId, ...handlers }: TaskRowMenuProps) {
  // Held out here because an open menu has to stay drawn when the highlight moves to another row.
  // Kept inside the menu, the state would vanish with it.
  const [isOpen, setOpen] = useState(false)
  const isHighlighted = use(HighlightContext) === rowId
  const isPhone = useCompactLayout()
  const rows = useDashboardRows()
  // While the dashboard's rows are absent, or have none for this task, there is no menu, even on a
  // highlighted row.
  return (isHighlighted || isOpen || isPhone) && rows?.some(({ id }) => id === taskId) ? (
    <OpenableMenu {...handlers} taskId={taskId} isOpen={isOpen} setOpen={setOpen} />
  ) : null
}

interface OpenableMenuProps extends Omit<TaskRowMenuProps, 'rowId'> {
  isOpen: boolean
  setOpen: (isOpen: boolean) => void
}

/**
 * The button is out of the tab order and prevents the default of mousedown, so the press itself
 * doesn't take the focus from the search field.
 */
function OpenableMenu({ taskId, answers, isOpen, setOpen, onOpen, onClose }: OpenableMenuProps) {
  const t = useTranslation()
  // Without a sheet the label, the answers and the separator are left out together, and the menu
  // starts with the general actions.
  const sheet = answers.answersFor({ taskId })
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
            // Keeps the click from bubbling to the elements around the button. A click made with a
            // key has a detail of 0, one made with the mouse 1 or more.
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
        {sheet && (
          <DropdownMenuGroup aria-label={sheet.what}>
            <DropdownMenuLabel className={styles.asked}>{sheet.what}</DropdownMenuLabel>
            <AnswerItems sheet={sheet} onAnswer={(answer) => void answers.answer(sheet, answer)} />
            <DropdownMenuSeparator />
          </DropdownMenuGroup>
        )}
        <TaskActionItems taskId={taskId} parts={dropdownMenuParts} onOpen={onOpen} onLeave={onClose} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
