import { mkdir, readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { errorMessage } from '#common/text/error-message.ts'
import { isThemeFileName } from '#common/themes/theme-listing.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import type { Trash } from '#backend/repos/files/trash.ts'
import { inspectThemeText, maxThemeFileBytes, unreadableTheme, type ThemeInspection } from './inspect-theme.ts'

export const maxThemeFiles = 200

/** Where there is no trash, files that go are kept in this folder of the themes folder. */
const removedFolderName = '.removed'

export const inspectThemeFile = (folder: string, file: string): Promise<ThemeInspection> =>
  readOutsideText(join(folder, file), maxThemeFileBytes).then(
    (text) => inspectThemeText(file, text),
    (err: unknown) => unreadableTheme(file, errorMessage(err)),
  )

/**
 * Reads all theme files, sorted by name. A theme whose id an earlier file has is left out, since settings name themes
 * by id alone.
 */
export async function scanThemeFolder(folder: string): Promise<ThemeInspection[]> {
  const names = ((await unlessMissing(readdir(folder))) ?? []).filter(isThemeFileName).sort()
  const files = await Promise.all(
    names.map(async (file, at) =>
      at < maxThemeFiles
        ? inspectThemeFile(folder, file)
        : unreadableTheme(file, `The folder holds more than ${maxThemeFiles} theme files`),
    ),
  )
  const owners = new Map<string, string>()
  for (const { file, family, errors } of files) {
    if (!family) continue
    family.themes = family.themes.filter(({ id }) => {
      const owner = owners.get(id)
      if (owner) errors.push({ file, themeId: id, message: `Theme id "${id}" is already used by ${owner}` })
      else owners.set(id, file)
      return !owner
    })
  }
  return files
}

export async function discardThemeFile(folder: string, file: string, trash: Trash | undefined): Promise<void> {
  if (trash) {
    const { failure } = await trash([join(folder, file)])
    if (failure !== undefined) throw new Error(failure)
    return
  }
  await mkdir(join(folder, removedFolderName), { recursive: true })
  await rename(join(folder, file), join(folder, removedFolderName, `${Date.now()}-${file}`))
}

/**
 * Replaces a theme file. The old one goes to the trash only once the new text is on the disk, and stays when the trash
 * refuses it.
 */
export async function replaceThemeFile(folder: string, file: string, text: string, trash: Trash | undefined) {
  const staged = join(folder, `.${file}.new`)
  await replaceFile(staged, text)
  try {
    await discardThemeFile(folder, file, trash)
    await rename(staged, join(folder, file))
  } finally {
    await rm(staged, { force: true })
  }
}

/** Finds a theme file by its name whatever its case: most disks ignore case, so such names count as one everywhere. */
export const findThemeFile = (files: readonly ThemeInspection[], name: string): ThemeInspection | undefined =>
  files.find(({ file }) => file === name) ?? files.find(({ file }) => file.toLowerCase() === name.toLowerCase())
