import type { ReactElement } from 'react'
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from '#ui/components/menus/context-menu.tsx'
import { contextMenuParts } from '#ui/components/menus/menu-kinds.ts'
import { hasOwnActions, PreviewActionItems, type PreviewActionsProps } from './preview-actions.tsx'
import styles from './panes.module.css'

/** Offers a preview's actions for a secondary click on what stands in it. An item without any has no menu. */
export function PreviewContextMenu({ children, ...props }: PreviewActionsProps & { children: ReactElement }) {
  if (!hasOwnActions(props) && !props.panelActions) return children
  return (
    <ContextMenu>
      <ContextMenuTrigger asChild>{children}</ContextMenuTrigger>
      <ContextMenuContent className={styles.menu}>
        <PreviewActionItems {...props} parts={contextMenuParts} />
      </ContextMenuContent>
    </ContextMenu>
  )
}
