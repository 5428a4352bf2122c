/*
 * Lays out the controls at the right end of a preview's header: an extra action and the terminal
 * control first, then a group with the maximize toggle, unpin, the menu and close. It holds no
 * state; what is shown follows from the props, and presses go to the caller's handlers.
 */
import { Maximize2, PinOff, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { IconButton, ToolbarIconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './panes.module.css'

interface Maximize {
  maximized: boolean
  onToggle: () => void
}

interface PreviewHeaderControlsProps {
  /**
   * The button shows while `pinned` is true, so from here a pane can be unpinned but not pinned.
   */
  pin: { pinned: boolean; onToggle: () => void } | undefined
  /**
   * When undefined, both the toggle and the hidden text for screen readers are left out.
   */
  maximize: Maximize | undefined
  /** Keys go to this pane. */
  active: boolean
  onClose: () => void
  condensed: boolean
  /** The close button stands in the menu. */
  compact: boolean
  /**
   * A function, because the header passes on `condensed` and the width for the label when it draws
   * the control.
   */
  terminalControl?: (condensed: boolean, labelShedAt: number) => ReactNode
  /** The width in pixels at which the terminal control loses its label. */
  terminalLabelShedAt: number
  headerAction?: ReactNode
  menu: ReactNode
}

/** The right end of a preview's header. */
export function PreviewHeaderControls(props: PreviewHeaderControlsProps) {
  const { active, compact, condensed, headerAction, maximize, menu, onClose, pin } = props
  const t = useTranslation()
  return (
    <div className={styles.controls}>
      {headerAction}
      {props.terminalControl?.(condensed, props.terminalLabelShedAt)}
      <div role="group" className={styles.controls}>
        {maximize && <SoloToggle maximize={maximize} />}
        {pin?.pinned && (
          <IconButton size="xs" label={t('dashboard.preview.unpin')} onClick={pin.onToggle}>
            <PinOff aria-hidden />
          </IconButton>
        )}
        {maximize?.maximized && <VisuallyHidden>{t('dashboard.preview.maximized')}</VisuallyHidden>}
        {menu}
        {!compact && (
          <ToolbarIconButton
            icon={X}
            label={t('dashboard.preview.close')}
            shortcut={active ? 'close-tab' : undefined}
            onClick={onClose}
          />
        )}
      </div>
    </div>
  )
}

/** Gives a pane that fills the view its neighbours back. */
export function SoloToggle({ maximize: { maximized, onToggle } }: { maximize: Maximize }) {
  const t = useTranslation()
  // The translation hook stands above this return, since hooks must run in the same order on each
  // render while `maximized` changes.
  if (!maximized) return null
  return (
    <ToolbarIconButton
      aria-pressed
      icon={Maximize2}
      label={t('dashboard.preview.solo')}
      tip={t('dashboard.preview.unsolo')}
      shortcut="maximize-panel"
      onClick={onToggle}
    />
  )
}
