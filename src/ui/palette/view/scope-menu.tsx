/*
 * Draws the control that limits a palette search to one task or widens it to everything. The
 * caller owns both the chosen task and the open state, and hears of a pick through one callback
 * that carries an id and a name. The tasks on offer come from the palette's live list, latest
 * activity first. While a task is chosen, a second button beside the menu clears it through the
 * same callback.
 */
import { ChevronDown, X } from 'lucide-react'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { usePaletteTasks } from '../task-items.ts'
import styles from './palette.module.css'

interface ScopeMenuProps {
  /** Null: everywhere. */
  taskId: string | null
  open: boolean
  onOpenChange: (open: boolean) => void
  onPick: (taskId: string | null, name: string) => void
}

/**
 * A radio item's value is a string, so null goes through the menu as this word and is turned back
 * when a pick arrives.
 */
const everywhere = 'all'
const shownTasks = 20

/** Where files or chats are looked for: in one task, or everywhere. */
export function ScopeMenu({ taskId, open, onOpenChange, onPick }: ScopeMenuProps) {
  const t = useTranslation()
  const { live } = usePaletteTasks()
  // Sorts a copy, so the list from the hook keeps its order. The times are compared as text.
  const recent = live.toSorted((one, other) => other.lastActivityAt.localeCompare(one.lastActivityAt))
  // The chosen task stays listed beyond the limit, so that its radio item can be shown as checked:
  // with 30 tasks and the chosen one at index 25, 21 are listed.
  const listed = recent.filter(({ task }, index) => index < shownTasks || task.id === taskId)
  // Gives an empty name for null and for a task that is no longer live.
  const nameOf = (id: string | null) => live.find(({ task }) => task.id === id)?.task.name ?? ''
  const shown = taskId === null ? t('goToFile.scope.all') : nameOf(taskId)
  return (
    <span className={styles.scopes}>
      <DropdownMenu open={open} onOpenChange={onOpenChange}>
        <DropdownMenuTrigger asChild>
          <Button
            variant="ghost"
            size="xs"
            aria-label={t('goToFile.scope.label', { name: shown })}
            className={styles.scope}
          >
            <span className={styles.scopeName}>{shown}</span>
            <ChevronDown aria-hidden className={iconClass('sm')} />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuRadioGroup
            value={taskId ?? everywhere}
            onValueChange={(value) => {
              const id = value === everywhere ? null : value
              onPick(id, nameOf(id))
            }}
          >
            <DropdownMenuRadioItem value={everywhere}>{t('goToFile.scope.all')}</DropdownMenuRadioItem>
            {listed.map(({ task: { id, name } }) => (
              <DropdownMenuRadioItem key={id} value={id}>
                {name}
              </DropdownMenuRadioItem>
            ))}
          </DropdownMenuRadioGroup>
        </DropdownMenuContent>
      </DropdownMenu>
      {taskId !== null && (
        <IconButton
          size="xs"
          tabIndex={-1}
          data-hit-area=""
          label={t('goToFile.scope.clear')}
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => onPick(null, '')}
        >
          <X aria-hidden />
        </IconButton>
      )}
    </span>
  )
}
