import { createContext, use, useMemo, useState, type ComponentType, type ReactNode } from 'react'
import type { FileLocation } from '#contract/requests/directories.ts'
import type { MenuItemProps } from '#ui/components/menus/menu-parts.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { hasChanges } from '#ui/changes/files/disk/use-locate-file.ts'
import { changesViews } from '#ui/changes/changes-views.ts'
import type { FileRequest } from '#ui/work/git/changes-views.ts'

/** What the overlay shows. */
export interface OpenedFile {
  request: FileRequest
  /** Null for a file that no worktree holds. */
  location: FileLocation | null
  taskId: string
  restoreFocus: () => void
}

type OpenFileOverlay = (file: OpenedFile | null) => void

const FileOverlayContext = createContext<OpenFileOverlay | null>(null)

/** Null where no view shows files. */
export const useOpenFileOverlay = (): OpenFileOverlay | null => use(FileOverlayContext)

/** Whether the changes of its worktree can show it. */
export const isShownInChanges = (location: FileLocation | null): location is FileLocation =>
  changesViews.ChangesOverlay !== undefined && hasChanges(location)

/** Lets what stands in it open files over the task, and files from there in their place. */
export function FileOverlayHost({ children }: { children: ReactNode }) {
  const [opened, setOpened] = useState<OpenedFile | null>(null)
  const { ChangesOverlay, FileOverlay } = changesViews
  const openFromOverlay = useMemo<OpenFileOverlay>(
    () => (next) => setOpened((shown) => shown && next && { ...shown, request: next.request, location: next.location }),
    [],
  )
  if (!FileOverlay) return children

  const close = () => setOpened(null)
  function renderOverlay({ location, ...view }: OpenedFile) {
    const { path, line } = view.request
    if (!FileOverlay) return null
    if (!ChangesOverlay || !isShownInChanges(location)) return <FileOverlay {...view} onClose={close} />
    return <ChangesOverlay key={`${path}:${line}`} {...view} location={location} onClose={close} />
  }
  return (
    <FileOverlayContext value={setOpened}>
      {children}
      {opened && <FileOverlayContext value={openFromOverlay}>{renderOverlay(opened)}</FileOverlayContext>}
    </FileOverlayContext>
  )
}

interface OpenInChangesMenuItemProps extends OpenedFile {
  /** The item of the menu around it: a dropdown's, or that of a context menu. */
  Item: ComponentType<MenuItemProps>
}

/** Shows a file among the changes of its worktree; absent where that can't be. */
export function OpenInChangesMenuItem({ Item, ...file }: OpenInChangesMenuItemProps) {
  const t = useTranslation()
  const open = useOpenFileOverlay()
  if (!open || !isShownInChanges(file.location)) return null
  return (
    <Item handsOffFocus onSelect={() => open(file)}>
      {t('files.openInChanges')}
    </Item>
  )
}
