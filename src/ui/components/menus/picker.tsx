import { useEffect, useId, useRef, type ComponentProps, type KeyboardEvent, type ReactNode } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import { listFocusable, moveFocusByArrow } from '../primitives/layers/focusable.ts'
import { TruncationTooltip } from '../primitives/tooltip/truncation-tooltip.tsx'
import { CommandItem } from '../surfaces/command-list.tsx'
import { DropdownMenuContent } from './dropdown-menu.tsx'
import styles from './picker.module.css'

export interface PickerMenuContentProps extends ComponentProps<typeof DropdownMenuContent> {
  /** As tall as the window allows, for content of a known size. */
  fitContent?: boolean
}

/** A dropdown that holds a `CommandList`, such as a choice of branches. */
export const PickerMenuContent = ({
  side = 'top',
  fitContent = false,
  className,
  onFocus,
  ...props
}: PickerMenuContentProps) => (
  <DropdownMenuContent
    data-slot="picker-menu-content"
    // Of what it holds, nothing is the item of a menu.
    role="group"
    aria-orientation={undefined}
    side={side}
    {...props}
    className={mergeClassNames(styles.picker, !fitContent && styles.limited, className)}
    onFocus={(event) => {
      onFocus?.(event)
      // Menus take the focus themselves; here, the search field is what has the keys.
      if (event.target === event.currentTarget) event.currentTarget.querySelector('input')?.focus()
    }}
  />
)

export interface PickerActionRowProps {
  icon?: ReactNode
  label: string
  onSelect: () => void
  /** Runs after it, such as to close the picker. */
  onAfterSelect?: () => void
  /** What the search finds it by. */
  searchText?: string
  /** A line above it. */
  divider?: boolean
}

/** Something to do, below what there is to pick. */
export function PickerActionRow({
  icon,
  label,
  onSelect,
  onAfterSelect,
  searchText = `__action_${label}`,
  divider = true,
}: PickerActionRowProps) {
  const run = () => {
    onSelect()
    onAfterSelect?.()
  }
  return (
    <CommandItem
      value={searchText}
      className={mergeClassNames(divider && styles.divided)}
      onSelect={run}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' && event.key !== ' ') return
        event.preventDefault()
        run()
      }}
    >
      {icon}
      <span className={styles.cut}>{label}</span>
    </CommandItem>
  )
}

export const PickerItemText = ({ name, description }: { name: string; description?: string | undefined }) => (
  <span className={styles.itemText}>
    <TruncationTooltip content={name}>
      <span className={styles.cut}>{name}</span>
    </TruncationTooltip>
    {description && (
      <TruncationTooltip content={description}>
        <span className={mergeClassNames(styles.cut, styles.description)}>{description}</span>
      </TruncationTooltip>
    )}
  </span>
)

export interface MenuConfirmation {
  title: string
  render: (close: () => void, back: () => void) => ReactNode
}

export interface MenuConfirmPanelProps {
  confirm: MenuConfirmation
  onClose: () => void
  /** Shows the menu's items again. */
  onBack: () => void
}

/** Takes the place of a menu's items, to ask before something is lost. @uncalled */
export function MenuConfirmPanel({ confirm, onClose, onBack }: MenuConfirmPanelProps) {
  const titleId = useId()
  const panel = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const element = panel.current
    element?.querySelector<HTMLButtonElement>('button:not(:disabled)')?.focus({ preventScroll: true })
    // The menu was perhaps scrolled down to the item that asks.
    const frame = requestAnimationFrame(() => element?.parentElement?.scrollTo({ top: 0 }))
    return () => cancelAnimationFrame(frame)
  }, [])

  return (
    <div ref={panel} role="group" aria-labelledby={titleId} className={styles.confirm} onKeyDown={moveInPanel}>
      <p id={titleId} className={styles.confirmTitle}>
        {confirm.title}
      </p>
      {confirm.render(onClose, onBack)}
    </div>
  )
}

/** The menu around it would take letters for a search, and Tab for nothing. */
function moveInPanel(event: KeyboardEvent<HTMLDivElement>) {
  event.stopPropagation()
  const { currentTarget: panel, key, shiftKey } = event
  moveFocusByArrow(panel, event, 'x')
  moveFocusByArrow(panel, event, 'y')
  if (key !== 'Tab') return
  event.preventDefault()
  const controls = listFocusable(panel)
  const current = controls.findIndex((control) => control === document.activeElement)
  controls.at((current + (shiftKey ? -1 : 1)) % controls.length)?.focus()
}
