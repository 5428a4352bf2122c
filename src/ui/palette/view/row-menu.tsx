import { Ellipsis } from 'lucide-react'
import { createContext, use, useState } from 'react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { useShellCapabilities } from '#ui/foundation/host/shell-capabilities.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SectionedDropdownMenu } from '#ui/work/menus/drawing/sectioned-menus.tsx'
import { fileMenuEntries, folderMenuEntries } from '#ui/work/menus/sections/path-entries.ts'
import { useOutsideFileActions } from '#ui/changes/files/use-outside-file-actions.ts'
import styles from './palette.module.css'

/** The id of the highlighted row. Only the rows' menus follow it: the rows themselves needn't be drawn again. */
export const HighlightContext = createContext<string | undefined>(undefined)

export const rowMenuSelector = '[data-palette-row-menu]'

/** For a menu that closes: the search goes on where it was, unless a dialog has opened. */
export function focusPaletteInput(event: Event): void {
  const input = document.querySelector<HTMLElement>('[data-slot="command-input"]')
  if (!input || event.defaultPrevented) return
  event.preventDefault()
  input.focus()
}

interface PathRowMenuProps {
  rowId: string
  path: string
  kind: 'file' | 'folder'
}

/** On the highlighted row, and on a phone on each. */
export function PathRowMenu({ rowId, path, kind }: PathRowMenuProps) {
  const [isOpen, setOpen] = useState(false)
  const isHighlighted = use(HighlightContext) === rowId
  const isPhone = useCompactLayout()
  return isHighlighted || isOpen || isPhone ? <OpenableMenu {...{ path, kind, isOpen, setOpen }} /> : null
}

interface OpenableMenuProps extends Omit<PathRowMenuProps, 'rowId'> {
  isOpen: boolean
  setOpen: (isOpen: boolean) => void
}

function OpenableMenu({ path, kind, isOpen, setOpen }: OpenableMenuProps) {
  const t = useTranslation()
  const outside = useOutsideFileActions()
  const { editor: opensOutside } = useShellCapabilities()
  const place = { path, onDisk: true }
  const { openExt, copy } =
    kind === 'folder' ? folderMenuEntries(t, place, { opensOutside }) : fileMenuEntries(t, place, outside)
  return (
    <SectionedDropdownMenu
      align="end"
      open={isOpen}
      onOpenChange={setOpen}
      sections={[
        { id: 'open', items: openExt },
        { id: 'copy', items: copy },
      ]}
      onCloseAutoFocus={focusPaletteInput}
      trigger={
        <IconButton
          size="xs"
          data-palette-row-menu=""
          tabIndex={-1}
          label={t(kind === 'folder' ? 'goToFile.menu.folder' : 'goToFile.menu.file')}
          className={styles.rowMenu}
          onMouseDown={(event) => event.preventDefault()}
          onClick={(event) => {
            event.stopPropagation()
            // A press of the mouse has opened it already; this is the key.
            if (event.detail === 0) setOpen(true)
          }}
        >
          <Ellipsis aria-hidden />
        </IconButton>
      }
    />
  )
}
