/*
 * Turns the error of a directory listing into a text for the person. The error code picks the
 * message; for a missing place, the mode decides between the folder and the entry wording, and a
 * remote name adds the machine.
 */
import { baseName } from '#common/text/base-name.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { DirectoryListing } from '#contract/requests/directories.ts'

interface BrowsedPlace {
  mode: 'directory' | 'file-path'
  /** The name of the browsed machine, where that is another one. */
  remote?: string | undefined
}

/** Why a folder can't be shown; nothing for one that can. */
export function listingErrorText(
  t: Translator,
  { path, parent, error, errorCode }: DirectoryListing,
  { mode, remote }: BrowsedPlace = { mode: 'directory' },
): string | undefined {
  if (error === undefined) return undefined
  // A root has no parent, so its own path fills that place in the message.
  const names = { name: baseName(path), parent: parent ?? path }
  switch (errorCode) {
    case 'ENOENT':
      if (mode === 'directory') {
        return remote
          ? t('directoryPicker.errorNotFoundFolderOn', { ...names, remote })
          : t('directoryPicker.errorNotFoundFolder', names)
      }
      return remote
        ? t('directoryPicker.errorNotFoundEntryOn', { ...names, remote })
        : t('directoryPicker.errorNotFoundEntry', names)
    case 'ENOTDIR':
      return t('directoryPicker.errorNotDirectory', names)
    case 'EACCES':
    case 'EPERM':
      return t('directoryPicker.errorPermissionDenied', { path })
    // Other codes, or none, fall back to the untranslated text that came with the listing.
    default:
      return error
  }
}
