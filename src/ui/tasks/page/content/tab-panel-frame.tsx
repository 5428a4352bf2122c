/*
 * Gives the panes inside a tab their task and tab as an identity, and asks for promotion on every
 * input that bubbles up while the tab is a preview.
 */
import { useMemo, type ReactNode } from 'react'
import { PaneIdentityContext } from '#ui/session/view/pane-state.ts'
import styles from './content.module.css'

interface TabPanelFrameProps {
  taskId: string
  tabKey: string
  isPreview: boolean
  onPromote: (key: string) => void
  children: ReactNode
}

/** Around what a tab shows. Whoever writes in a preview means to keep it. */
export function TabPanelFrame({ taskId, tabKey, isPreview, onPromote, children }: TabPanelFrameProps) {
  // Memoized, since a fresh object would re-render every reader of the context.
  const identity = useMemo(() => ({ viewId: taskId, itemId: tabKey }), [taskId, tabKey])
  return (
    <PaneIdentityContext value={identity}>
      <div className={styles.frame} {...(isPreview && { onInput: () => onPromote(tabKey) })}>
        {children}
      </div>
    </PaneIdentityContext>
  )
}
