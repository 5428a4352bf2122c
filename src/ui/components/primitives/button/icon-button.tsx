import { RefreshCw } from 'lucide-react'
import type { MouseEventHandler, ReactNode } from 'react'
import { mergeClassNames } from '../class-names.ts'
import { ariaKeyShortcuts } from '../hotkeys/combo-text.ts'
import { useEffectiveCombo } from '../hotkeys/hotkeys-context.ts'
import { isMacPlatform } from '../hotkeys/key-combo.ts'
import { ShortcutLabel } from '../hotkeys/keycaps.tsx'
import { CheckCircleFilledIcon, CheckCircleIcon } from '../icons/glyphs.tsx'
import type { IconComponent } from '../icons/icon-class.ts'
import { spinning } from '../status/spinner.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../tooltip/tooltip.tsx'
import { Button, type ButtonProps } from './button.tsx'
import styles from './icon-button.module.css'

export interface IconButtonProps extends Omit<ButtonProps, 'iconOnly' | 'aria-label'> {
  /** The button's name, and the text of its tooltip. */
  label: string
}

/** `<IconButton label={t('common.close')} onClick={close}><X /></IconButton>` */
export function IconButton({ label, variant = 'ghost', size = 'sm', ...props }: IconButtonProps) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button {...props} variant={variant} size={size} iconOnly aria-label={label} />
      </TooltipTrigger>
      <TooltipContent>{label}</TooltipContent>
    </Tooltip>
  )
}

export interface IconToggleButtonProps {
  label: string
  /** Missing for a button that is no toggle. */
  pressed?: boolean
  disabled?: boolean
  /** Small enough to stand in a line of text. */
  inline?: boolean
  onClick?: MouseEventHandler<HTMLButtonElement>
  children: ReactNode
}

export const IconToggleButton = ({ pressed, inline = false, ...props }: IconToggleButtonProps) => (
  <IconButton {...props} aria-pressed={pressed} className={mergeClassNames(inline && styles.inline)} />
)

export interface ToolbarIconButtonProps extends Omit<IconButtonProps, 'children'> {
  icon: IconComponent
  /** A command; its keys show in the tooltip. */
  shortcut?: string
  /** In place of the name in the tooltip, such as what a toggle does next. */
  tip?: string
}

export function ToolbarIconButton({ label, icon: Icon, shortcut, tip = label, ...props }: ToolbarIconButtonProps) {
  const combo = useEffectiveCombo(shortcut)
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button
          aria-keyshortcuts={combo ? ariaKeyShortcuts(combo, isMacPlatform()) : undefined}
          {...props}
          variant="ghost"
          size="xs"
          iconOnly
          aria-label={label}
        >
          <Icon />
        </Button>
      </TooltipTrigger>
      <TooltipContent>{combo ? <ShortcutLabel shortcut={shortcut}>{tip}</ShortcutLabel> : tip}</TooltipContent>
    </Tooltip>
  )
}

export interface RefreshButtonProps {
  label: string
  fetching?: boolean
  /** The button stays reachable, so that its tooltip can be read. */
  disabled?: boolean
  onClick?: MouseEventHandler<HTMLButtonElement>
  className?: string
}

export const RefreshButton = ({ fetching = false, disabled = false, ...props }: RefreshButtonProps) => (
  <IconButton {...props} aria-disabled={disabled}>
    <RefreshCw className={fetching ? spinning : undefined} />
  </IconButton>
)

export interface PinToggleProps {
  isPinned: boolean
  onToggle: () => void
  /** The keyboard is at this button, though the focus is at its row. */
  armed?: boolean
  setLabel: string
  unsetLabel: string
  className?: string
}

/** Pins a row of a menu, without running it. The row reaches it by key; it is no tab stop. */
export function PinToggle({ isPinned, onToggle, armed = false, setLabel, unsetLabel, className }: PinToggleProps) {
  const label = isPinned ? unsetLabel : setLabel
  const Icon = isPinned ? CheckCircleFilledIcon : CheckCircleIcon
  return (
    <Tooltip open={armed || undefined}>
      <TooltipTrigger asChild>
        <Button
          variant="ghost"
          size="xs"
          iconOnly
          aria-label={label}
          aria-pressed={isPinned}
          aria-keyshortcuts="ArrowRight"
          tabIndex={-1}
          data-hit-area=""
          className={mergeClassNames(styles.pin, !isPinned && styles.unpinned, armed && styles.armed, className)}
          onClick={(event) => {
            event.preventDefault()
            event.stopPropagation()
            onToggle()
          }}
        >
          <Icon aria-hidden />
        </Button>
      </TooltipTrigger>
      <TooltipContent>{label}</TooltipContent>
    </Tooltip>
  )
}
