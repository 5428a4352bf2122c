/*
 * Fills the header of a file's tab with the actions that apply to it: the ready-made nodes for
 * comments and editor first, then a menu behind an ellipsis button. The menu gathers the viewer's
 * own items, renaming and the way into the worktree's changes, and is left out where none of these
 * is on offer or where the name already has a menu.
 */
import { Ellipsis } from 'lucide-react'
import { useRef, type ReactNode } from 'react'
import type { FileLocation } from '#contract/requests/directories.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isShownInChanges, OpenInChangesMenuItem, useOpenFileOverlay } from './file-overlay.tsx'

/** What the view of a file offers in its tab's header. */
export interface FileViewerActions {
  menuItems?: ReactNode
  openInEditor?: ReactNode
}

interface FileTabActionsProps {
  taskId: string
  path: string
  location: FileLocation | null
  line?: number | undefined
  viewer: FileViewerActions
  onRename?: (() => void) | undefined
  /** The name has a menu of its own. */
  hasNameMenu: boolean
  /** Leads to the comments on the file. */
  review?: ReactNode
}

export function FileTabActions(props: FileTabActionsProps) {
  const { taskId, path, location, line, viewer, onRename, hasNameMenu, review } = props
  const t = useTranslation()
  // The menu's button, to which focus returns through `restoreFocus`.
  const more = useRef<HTMLButtonElement>(null)
  // Has to agree with the test inside `OpenInChangesMenuItem`, which renders nothing on its own:
  // if only this one held, the button could open an empty menu. The hook stands first so that it
  // runs on every render, whatever the location.
  const opensChanges = useOpenFileOverlay() !== null && isShownInChanges(location)
  const { menuItems, openInEditor } = viewer
  return (
    <>
      {review}
      {openInEditor}
      {!hasNameMenu && Boolean(menuItems || opensChanges || onRename) && (
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <IconButton ref={more} size="xs" label={t('taskDetail.fileTab.moreActions')}>
              <Ellipsis aria-hidden />
            </IconButton>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            {onRename && (
              <DropdownMenuItem handsOffFocus onSelect={onRename}>
                {t('taskDetail.action.rename')}
              </DropdownMenuItem>
            )}
            {onRename && menuItems && <DropdownMenuSeparator />}
            {menuItems}
            <OpenInChangesMenuItem
              Item={DropdownMenuItem}
              request={{ path, source: 'menu', ...(line !== undefined && { line }) }}
              location={location}
              taskId={taskId}
              restoreFocus={() => {
                // The button may have gone in the meantime, for example once `hasNameMenu` turns
                // true; focus then stays where it is.
                if (more.current?.isConnected) more.current.focus()
              }}
            />
          </DropdownMenuContent>
        </DropdownMenu>
      )}
    </>
  )
}
