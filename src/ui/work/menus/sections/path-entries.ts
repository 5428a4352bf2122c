/*
 * Builds the entries for a file or folder: opening it outside the app, saving it and copying its
 * path. Both builders return the same three groups, of which some may be empty, so callers can lay
 * them out alike. Opening and saving need `onDisk`, while copying needs nothing but the path and
 * is always offered. `copyPathEntry` also serves menus of other things that have a path.
 */
import { AppWindow, Copy, Download, ExternalLink, FolderOpen } from 'lucide-react'
import { hasDangerousExtension } from '#common/files/dangerous-extensions.ts'
import type { FileResource, FolderResource } from '#common/tasks/task-resources.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { revealLabelKey } from '#ui/foundation/host/shell-capabilities.ts'
import { entriesOf, type MenuEntry } from '../menu-section.ts'

type MenuFile = Pick<FileResource, 'path' | 'onDisk'>

/**
 * Generic, so that a callback gets the caller's own file type back, not just the two fields that
 * the menu reads.
 */
interface FileCallbacks<File extends MenuFile> {
  onOpenWithDefaultApp?: ((file: File) => void) | undefined
  onReveal?: ((file: File) => void) | undefined
  onSave?: ((file: File) => void) | undefined
}

/**
 * These change an entry's label or shortcut, not which entries appear.
 */
interface FileMenuOptions {
  /** Give this entry the copy shortcut. */
  copyShortcut?: boolean
  /** The entry is called Download, because the page runs in a browser. */
  download?: boolean
}

export interface PathEntries {
  openExt: MenuEntry[]
  save: MenuEntry[]
  copy: MenuEntry[]
}

export function fileMenuEntries<File extends MenuFile>(
  t: Translator,
  file: File,
  { onOpenWithDefaultApp, onReveal, onSave }: FileCallbacks<File>,
  { copyShortcut = false, download = false }: FileMenuOptions = {},
): PathEntries {
  // With all callbacks, '/a/setup.exe' on disk gives reveal, save and copy; with `onDisk` false,
  // only copy is left.
  const { onDisk, path } = file
  return {
    openExt: entriesOf(
      onDisk &&
        onOpenWithDefaultApp &&
        // The default app would run a file with such an ending.
        !hasDangerousExtension(path) && {
          id: 'open-default-app',
          type: 'action',
          label: t('filePreview.openWithDefaultApp'),
          icon: ExternalLink,
          onSelect: () => onOpenWithDefaultApp(file),
        },
      onDisk &&
        onReveal && {
          id: 'reveal-in-file-manager',
          type: 'action',
          label: t(revealLabelKey()),
          icon: FolderOpen,
          onSelect: () => onReveal(file),
        },
    ),
    save: entriesOf(
      onDisk &&
        onSave && {
          id: 'save-file',
          type: 'action',
          label: t(download ? 'files.download' : 'files.saveAs'),
          icon: Download,
          onSelect: () => onSave(file),
        },
    ),
    copy: [copyPathEntry(t, path, copyShortcut)],
  }
}

interface FolderCallbacks {
  /** The page runs on the folder's computer, and can open its applications. */
  opensOutside: boolean
}

/**
 * A folder can't be saved, so `save` is empty, and is there only to complete `PathEntries`.
 */
export const folderMenuEntries = (
  t: Translator,
  { onDisk, path }: Pick<FolderResource, 'onDisk' | 'path'>,
  { opensOutside }: FolderCallbacks,
): PathEntries => ({
  openExt: entriesOf(onDisk && opensOutside && openInEntry(t, path)),
  save: [],
  copy: [copyPathEntry(t, path)],
})

export const openInEntry = (t: Translator, path: string): MenuEntry => ({
  id: 'open-in',
  type: 'submenu',
  label: t('git.file.openInSubmenu'),
  icon: AppWindow,
  content: { kind: 'open-in', path },
})

/**
 * The `shortcut` property is left out altogether unless asked for, so a menu with several copy
 * entries can give it to one of them.
 */
export const copyPathEntry = (t: Translator, path: string, copyShortcut = false): MenuEntry => ({
  id: 'copy-path',
  type: 'copy',
  label: t('git.file.copyPath'),
  icon: Copy,
  text: () => path,
  ...(copyShortcut && { shortcut: 'copy' }),
})
