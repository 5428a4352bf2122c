/*
 * Gathers what can be done with a file into the sections 'open', 'save' and 'copy', and draws them
 * in two ways. The menu shows the sections as they are, behind an icon button. The row of buttons
 * leaves out 'copy' and flattens the rest. Both take the sections that useFileActions builds, so
 * an action is defined in one place for both.
 */
import { Ellipsis } from 'lucide-react'
import { baseName } from '#common/text/base-name.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { reportTaskFailure } from '#ui/work/tasks/task-action.ts'
import { SectionedDropdownMenu } from '#ui/work/menus/drawing/sectioned-menus.tsx'
import type { MenuSection } from '#ui/work/menus/menu-section.ts'
import { fileMenuEntries } from '#ui/work/menus/sections/path-entries.ts'
import { useOutsideFileActions } from '../use-outside-file-actions.ts'
import type { FileDocument } from '../file-document.ts'
import { saveFileCopy } from '../save-file-copy.ts'

/** What can be done with a file outside of the viewer. */
export function useFileActions(path: string, { deleted, location }: FileDocument): readonly MenuSection[] {
  const t = useTranslation()
  const client = useBackendClient()
  const outside = useOutsideFileActions()
  // Saving needs a file that exists and has been located: a deleted file, one whose location isn't
  // known yet, or a location of another kind gets no onSave.
  const isFile = !deleted && location?.kind === 'file'
  const { openExt, save, copy } = fileMenuEntries(
    t,
    { path, onDisk: !deleted },
    {
      ...outside,
      ...(isFile && {
        // A person who cancels is no failure: saveFileCopy then resolves with 'canceled', and only
        // a rejection is reported.
        onSave: () => void saveFileCopy(client, path).catch((err: Error) => reportTaskFailure('files.saveFailed', err)),
      }),
    },
    { download: getHostBridge() === undefined },
  )
  // The ids matter beyond this hook, as FileActionButtons finds the section to leave out by
  // 'copy'.
  return [
    { id: 'open', items: openExt },
    { id: 'save', items: save },
    { id: 'copy', items: copy },
  ]
}

interface FileActionsMenuProps {
  path: string
  sections: readonly MenuSection[]
}

export function FileActionsMenu({ path, sections }: FileActionsMenuProps) {
  const t = useTranslation()
  return (
    <SectionedDropdownMenu
      align="end"
      sections={sections}
      trigger={
        <IconButton size="xs" label={t('fileViewer.actions', { name: baseName(path) })}>
          <Ellipsis aria-hidden />
        </IconButton>
      }
    />
  )
}

/** Stand in the place of a file that can't be shown. */
export const FileActionButtons = ({ sections }: { sections: readonly MenuSection[] }) =>
  sections
    .filter(({ id }) => id !== 'copy')
    .flatMap(({ items }) => items)
    .map((entry) => {
      // A menu may hold entries that aren't actions. They have no place among buttons, so they are
      // dropped.
      if (entry.type !== 'action') return null
      const { icon: Icon } = entry
      return (
        <Button key={entry.id} variant="outline" size="sm" onClick={entry.onSelect}>
          {Icon && <Icon aria-hidden className={iconClass('sm')} />}
          {entry.label}
        </Button>
      )
    })
