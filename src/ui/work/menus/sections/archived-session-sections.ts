/*
 * Builds the menu of an archived session as three sections in a fixed order: restore, copy and
 * delete. Restoring is offered always, while each other entry depends on its path, link or
 * callback being passed. A section whose entries all drop out is still returned, with an empty
 * `items`.
 */
import { ArchiveRestore, Link, Trash2 } from 'lucide-react'
import type { Translator } from '#contract/messages/translator.ts'
import { entriesOf, type MenuSection } from '../menu-section.ts'
import { copyPathEntry } from './path-entries.ts'

interface ArchivedSessionCallbacks {
  onRestore: () => void
  /** The folder in which the session worked. */
  path?: string | null | undefined
  /** The `orvane:` link to the session. */
  link?: string | undefined
  /**
   * Decides by its presence alone whether deletion is offered; there is no separate flag for it.
   */
  onRemove?: (() => void) | undefined
}

export const archivedSessionSections = (
  t: Translator,
  { onRestore, path, link, onRemove }: ArchivedSessionCallbacks,
): MenuSection[] => [
  {
    id: 'restore',
    items: [
      {
        id: 'restore-session',
        type: 'action',
        label: t('taskDetail.action.restoreSession'),
        icon: ArchiveRestore,
        onSelect: onRestore,
      },
    ],
  },
  {
    id: 'copy',
    items: entriesOf(
      path && copyPathEntry(t, path),
      link && {
        id: 'copy-session-link',
        type: 'copy',
        label: t('common.copyLink'),
        icon: Link,
        text: () => link,
      },
    ),
  },
  {
    id: 'delete',
    items: entriesOf(
      onRemove && {
        id: 'delete-session',
        type: 'action',
        label: t('session.action.deleteSession'),
        icon: Trash2,
        variant: 'destructive',
        handsOffFocus: true,
        onSelect: onRemove,
      },
    ),
  },
]
