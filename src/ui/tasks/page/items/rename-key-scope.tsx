import type { KeyboardEvent, ReactNode } from 'react'
import { isRenameKey } from '#ui/components/primitives/hotkeys/rename-key.ts'
import { contentAttribute } from '#ui/session/workspace/strips/strip-keys.ts'
import { canRenameResource } from '#ui/tasks/resources/actions/use-resource-rename.ts'
import { requestResourceRename } from '#ui/tasks/resources/actions/rename-requests.ts'
import type { RailItem } from '../rail/rail-sections.ts'
import { canRenameSession } from '../sessions/session-menu.ts'
import type { ItemActions } from '../task-page.ts'
import styles from './items.module.css'

interface RenameKeyScopeProps {
  /** Renames the tab that the key was pressed on or in. False when what it shows has no name of its own. */
  onRename: (tabKey: string) => boolean
  children: ReactNode
}

/** Around the tabs and what they show: the rename key is about the tab, and not about the whole task. */
export function RenameKeyScope({ onRename, children }: RenameKeyScopeProps) {
  function handleKey(event: KeyboardEvent) {
    if (event.defaultPrevented || !isRenameKey(event)) return
    const key = tabKeyOf(event.target)
    if (key !== undefined && onRename(key)) event.preventDefault()
  }
  return (
    <div role="presentation" className={styles.scope} onKeyDown={handleKey}>
      {children}
    </div>
  )
}

function tabKeyOf(target: EventTarget): string | undefined {
  if (!(target instanceof HTMLElement)) return undefined
  if (target.role === 'tab') return target.dataset.tabPanelId
  return target.closest(`[${contentAttribute}]`)?.getAttribute(contentAttribute) ?? undefined
}

export function renameItem(item: RailItem | undefined, { renameSession }: ItemActions): boolean {
  if (item && 'session' in item && canRenameSession(item.session)) {
    renameSession(item.session)
    return true
  }
  if (!item || !('resource' in item) || !canRenameResource(item.resource)) return false
  requestResourceRename(item.resource.id)
  return true
}
