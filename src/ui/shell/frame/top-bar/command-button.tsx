/*
 * The common shape of the top bar's command buttons: a small button with a tooltip, in a wrapper
 * that glides when its neighbours change. `command` serves only to find the keys for the tooltip.
 * The caller passes `onClick` for the action and `aria-keyshortcuts` for assistive technology, the
 * latter from the hook here.
 */
import { useRef } from 'react'
import { Button, type ButtonProps } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { ariaKeyShortcuts } from '#ui/components/primitives/hotkeys/combo-text.ts'
import { useEffectiveCombo } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { ShortcutLabel } from '#ui/components/primitives/hotkeys/keycaps.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import styles from './top-bar.module.css'
import { useSlideOnMove } from './use-slide-on-move.ts'

/** For `aria-keyshortcuts`; nothing while the command has no keys. */
export function useAriaKeyShortcuts(command: string): string | undefined {
  const combo = useEffectiveCombo(command)
  return combo ? ariaKeyShortcuts(combo, isMacPlatform()) : undefined
}

/** A button of the top bar that does what a command does, and shows its keys. */
export function CommandButton({
  command,
  label,
  className,
  ...props
}: ButtonProps & { command: string; label: string }) {
  // The wrapper is what is measured and shifted, so the inline `translate` and `transition` of a
  // glide never touch the button's own style.
  const button = useRef<HTMLSpanElement>(null)
  useSlideOnMove(button)
  return (
    <span ref={button} className={mergeClassNames(styles.shed, styles.slides)}>
      <Tooltip>
        <TooltipTrigger asChild>
          <Button size="sm" aria-label={label} data-hit-area className={className} {...props} />
        </TooltipTrigger>
        <TooltipContent>
          <ShortcutLabel shortcut={command}>{label}</ShortcutLabel>
        </TooltipContent>
      </Tooltip>
    </span>
  )
}
