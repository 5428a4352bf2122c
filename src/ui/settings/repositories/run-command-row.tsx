/*
 * Draws one command as a menu item with a pin button inside it. Choosing the item runs the
 * command, while the pin makes it the default or takes that away. As the button lies inside the
 * item, its events would bubble up to it, so the pin stops those that the item or its menu could
 * take for their own.
 */
import { Pin, PinOff, Play } from 'lucide-react'
import { useRef, type ComponentType } from 'react'
import type { RepoCommand } from '#common/repositories/commands.ts'
import type { MenuItemProps } from '#ui/components/menus/menu-parts.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './run-command-row.module.css'
import type { RunCommands } from './run-commands.ts'

interface RunCommandRowProps extends Pick<RunCommands, 'setDefault' | 'unsetDefault'> {
  /**
   * The caller picks the kind of menu; the row only needs a component that takes a menu item's
   * props.
   */
  Item: ComponentType<MenuItemProps>
  cmd: RepoCommand
  onRun: () => void
  /** It is the repository's default. */
  isPinned: boolean
}

/** Runs a command. The right arrow leads to the pin at its end. */
export function RunCommandRow({ Item, cmd, onRun, isPinned, setDefault, unsetDefault }: RunCommandRowProps) {
  const t = useTranslation()
  const pin = useRef<HTMLButtonElement>(null)
  return (
    <Item
      aria-description={isPinned ? t('runCommand.isDefault') : undefined}
      onSelect={onRun}
      onKeyDown={(event) => {
        // The pin is out of the tab order, so the keyboard gets to it with this key; the left
        // arrow leads back.
        if (event.key !== 'ArrowRight') return
        event.preventDefault()
        pin.current?.focus()
      }}
    >
      <Play aria-hidden className={iconClass()} />
      <span className={styles.name}>{cmd.name || cmd.command}</span>
      <IconButton
        ref={pin}
        size="xs"
        tabIndex={-1}
        className={styles.pin}
        data-pinned={isPinned}
        label={t(isPinned ? 'runCommand.unsetDefault' : 'runCommand.setDefault')}
        onPointerDown={(event) => event.stopPropagation()}
        onPointerUp={(event) => event.stopPropagation()}
        onKeyDown={(event) => {
          // The menu would run the command, or close.
          if (event.key !== 'Escape') event.stopPropagation()
          if (event.key === 'ArrowLeft') event.currentTarget.closest<HTMLElement>('[role="menuitem"]')?.focus()
        }}
        onClick={(event) => {
          // Without this the click would go on to the item, which could run the command as well.
          event.stopPropagation()
          if (isPinned) unsetDefault()
          else setDefault(cmd.id)
        }}
      >
        {isPinned ? <PinOff /> : <Pin />}
      </IconButton>
    </Item>
  )
}
