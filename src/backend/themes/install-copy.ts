import type { ThemeInstallResult } from '#common/themes/theme-listing.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { describeUnusable, inspectThemeText, themeIdsOf, type ThemeInspection } from './inspect-theme.ts'
import { findThemeFile, maxThemeFiles } from './theme-folder.ts'
import type { OpenThemeFolder } from './user-themes.ts'

export interface ThemeCopy {
  text: string
  /** The file's name at its source. The copy gets another name when a different theme has that one here. */
  file: string
  /** Whether to overwrite a copy here that the person made or edited themselves; the old file goes to the trash. */
  replace: boolean
  /** Whether to only update an existing copy that nobody has edited, and to add nothing. */
  refreshOnly: boolean
  /** Whether a file here came from the same source, and nobody has edited it since. */
  isUntouched: (here: { file: string; contentHash: string }) => boolean
}

/** Puts a family from elsewhere into the folder. Its copy here is the file that has the same themes, whatever its name. */
export async function installThemeCopy(
  { files, write }: OpenThemeFolder,
  { text, file, replace, refreshOnly, isUntouched }: ThemeCopy,
): Promise<ThemeInstallResult> {
  const incoming = await inspectThemeText(file, text)
  const message = describeUnusable(incoming)
  if (message) return { status: 'invalid', message }
  const same = files.find((each) => each.text === text)
  if (same) return { status: 'unchanged', file: same.file }

  const ids = themeIdsOf(incoming)
  const sharedIds = (here: ThemeInspection) => themeIdsOf(here).filter((id) => ids.includes(id))
  const isFromSource = ({ family }: ThemeInspection) => family !== undefined && isUntouched(family)
  const related = files.filter((here) => sharedIds(here).length > 0)
  // A new version may add and drop themes. Of a person's own file none may get lost that way.
  const copy = related.find((here) => isFromSource(here) || sharedIds(here).length === themeIdsOf(here).length)
  const isExpendable = copy !== undefined && isFromSource(copy)
  if (refreshOnly && !isExpendable) return { status: 'skipped' }
  const themeIds = related.filter((here) => here !== copy).flatMap(sharedIds)
  if (themeIds.length > 0) return { status: 'clash', themeIds }
  if (copy && !isExpendable && !replace) return { status: 'exists', file: copy.file }
  if (!copy && files.length >= maxThemeFiles) return { status: 'full' }

  const target = copy?.file ?? findFreeName(files, file)
  try {
    await write(target, text, { isExpendable })
  } catch (err) {
    // So Windows says that another program has the file open.
    if (codeOf(err) === 'EBUSY' || codeOf(err) === 'EPERM') return { status: 'busy' }
    throw err
  }
  return { status: 'installed', file: target }
}

function findFreeName(files: readonly ThemeInspection[], wanted: string): string {
  const stem = wanted.slice(0, -'.json'.length).slice(0, 100)
  let name = wanted
  for (let number = 2; findThemeFile(files, name); number++) name = `${stem}-${number}.json`
  return name
}
