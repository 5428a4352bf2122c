import type { ComponentProps } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { isDesktopPage } from '#ui/components/primitives/hotkeys/host-commands.ts'
import styles from './chrome.module.css'

/** The window manager draws the title bar and the edges by which a window is resized, in every state of the window. */
export const useTitleBarLayout = (): { topBorder: boolean; resizeStrip: boolean } => ({
  topBorder: false,
  resizeStrip: false,
})

/** The top strip of a desktop window that has no top bar. */
export function WindowChromeBar({
  className,
  children,
  ref,
}: Pick<ComponentProps<'div'>, 'className' | 'children' | 'ref'>) {
  const { topBorder, resizeStrip } = useTitleBarLayout()
  if (!isDesktopPage()) return null
  return (
    <div
      ref={ref}
      data-slot="window-chrome-bar"
      aria-hidden={!children || undefined}
      className={mergeClassNames('host-wash', styles.bar, topBorder && styles.topBorder, className)}
    >
      {resizeStrip && <div className={styles.resizeStrip} />}
      {children}
    </div>
  )
}
