/*
 * Draws the button that stands for the window's connection. Phase, connect state and accent are
 * turned into one tone, which gives both the inline style and a class. What happens on a click
 * comes from the caller through the remaining props.
 */
import type { ComponentProps, ReactNode } from 'react'
import type { AccentColor } from '#common/remote/connection-config.ts'
import type { ConnectionPhase } from '#common/remote/window-connection-state.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useAriaKeyShortcuts } from '#ui/shell/frame/top-bar/command-button.tsx'
import { remoteChipTone } from '../chip/chip-tone.ts'
import { toneClass, toneStyle } from '../chip/host-chip.tsx'
import type { WindowConnectState } from '../data/connect-state.ts'
import styles from './indicator.module.css'

/**
 * The `content` attribute of HTML is a string in React's types, so it is left out to make room for
 * a node.
 */
interface RemoteIndicatorButtonProps extends Omit<ComponentProps<'button'>, 'content'> {
  content: ReactNode
  /** What it says and does, for whoever doesn't see it. */
  tip: { label: string; shortcut: string }
  phase: ConnectionPhase
  effectiveStatus: WindowConnectState
  /**
   * Shown as a dot without text; the accessible name comes from `tip.label` alone.
   */
  updateAvailable: boolean
  accent: AccentColor | undefined
  isHostWindow: boolean
}

export function RemoteIndicatorButton({
  content,
  tip,
  phase,
  effectiveStatus,
  updateAvailable,
  accent,
  isHostWindow,
  className,
  ...props
}: RemoteIndicatorButtonProps) {
  // A host without a colour of its own wears the brand's, so that nobody takes the window for one of this computer.
  const tone = remoteChipTone(phase, effectiveStatus, isHostWindow && !accent, accent)
  // The caller's props are spread first, so the label, type and style set below win over them.
  // Only `className` is merged.
  return (
    <button
      {...props}
      type="button"
      aria-label={tip.label}
      aria-keyshortcuts={useAriaKeyShortcuts(tip.shortcut)}
      aria-haspopup="dialog"
      data-testid="remote-indicator"
      data-hit-area
      style={toneStyle(tone)}
      className={mergeClassNames(styles.button, toneClass(tone), className)}
    >
      {content}
      {updateAvailable && <span data-slot="update-dot" className={styles.updateDot} />}
    </button>
  )
}
