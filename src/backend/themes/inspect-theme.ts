import { createHash } from 'node:crypto'
import type { ListedFamily, ThemeListing } from '#common/themes/theme-listing.ts'

export const maxThemeFileBytes = 256 * 1024

/** One theme file, and all that is wrong with it. */
export interface ThemeInspection extends Pick<ThemeListing, 'errors' | 'notices'> {
  file: string
  /** Absent when the file cannot be read. */
  text?: string
  /** Absent when the text is no valid family. */
  family?: ListedFamily & { contentHash: string }
}

export const hashThemeText = (text: string): string => createHash('sha256').update(text).digest('hex')

export const unreadableTheme = (file: string, message: string): ThemeInspection => ({
  file,
  errors: [{ file, message }],
  notices: [],
})

export const themeIdsOf = ({ family }: ThemeInspection): string[] => family?.themes.map(({ id }) => id) ?? []

export async function inspectThemeText(file: string, text: string): Promise<ThemeInspection> {
  if (Buffer.byteLength(text) > maxThemeFileBytes) {
    return unreadableTheme(file, `The file is larger than ${maxThemeFileBytes} bytes`)
  }
  // The reader brings the highlighter's list of themes along, which no start should wait for.
  const [{ readThemeFile }, { listTheme }] = await Promise.all([
    import('#common/themes/files/theme-file.ts'),
    import('#common/themes/files/listed-theme.ts'),
  ])
  const { family, errors, notices } = readThemeFile(file, text)
  if (!family) return { file, text, errors, notices }

  const themes = family.themes.map((definition) => {
    const { theme, moves, messages } = listTheme(definition)
    // Without `themeId`, which would say that the theme was left out.
    errors.push(...messages.map((message) => ({ file, message: `${theme.id}: ${message}` })))
    notices.push(...moves.map((move) => ({ file, kind: 'renamed-token', ...move }) as const))
    return theme
  })
  const { name, version } = family
  const contentHash = hashThemeText(text)
  return { file, text, errors, notices, family: { name, file, themes, ...(version && { version }), contentHash } }
}

/** Why a text can't be put into the folder, or nothing. */
export function describeUnusable(inspection: ThemeInspection): string | undefined {
  if (themeIdsOf(inspection).length > 0) return undefined
  const messages = inspection.errors.map(({ message, line, column }) =>
    line === undefined ? message : `${message} (line ${line}, column ${column})`,
  )
  return messages.join('; ') || 'It holds no theme'
}
