/*
 * Turns load errors, refused ids and milder notices into one record per theme file. Each input
 * becomes a flat entry that carries its file, the entries are grouped by that file, and severity
 * and outcome follow from the kinds found in the group. A file without an entry doesn't appear in
 * the result.
 */
import type { ThemeNotice } from '#common/themes/files/theme-notices.ts'
import type { ThemeListing } from '#common/themes/theme-listing.ts'

/** A theme that is left out because one of Orvane's own has its id. */
export interface TakenTheme {
  file: string
  themeId: string
}

export type ThemeProblemItem =
  | { kind: 'error'; message: string; line?: number; column?: number }
  | { kind: 'taken'; themeId: string }
  | { kind: 'notice'; notice: ThemeNotice }

export interface ThemeFileProblems {
  file: string
  severity: 'error' | 'warning'
  outcome: 'notices' | 'partial' | 'not-loaded'
  /** The ids of the themes that a `partial` file doesn't give. */
  leftOut: string[]
  items: ThemeProblemItem[]
}

export function groupThemeProblems(
  { errors, notices }: Pick<ThemeListing, 'errors' | 'notices'>,
  taken: readonly TakenTheme[],
  filesWithThemes: ReadonlySet<string>,
): ThemeFileProblems[] {
  // An error passes on its line and column only as a pair; with one of them missing, both are
  // dropped.
  const found: { file: string; themeId?: string | undefined; item: ThemeProblemItem }[] = [
    ...errors.map(({ file, themeId, message, line, column }) => ({
      file,
      themeId,
      item: { kind: 'error' as const, message, ...(line !== undefined && column !== undefined && { line, column }) },
    })),
    ...taken.map(({ file, themeId }) => ({ file, themeId, item: { kind: 'taken' as const, themeId } })),
    ...notices.map(({ file, ...notice }) => ({ file, item: { kind: 'notice' as const, notice } })),
  ]
  return Array.from(
    Map.groupBy(found, ({ file }) => file),
    ([file, entries]): ThemeFileProblems => {
      // The JSON text serves as the key, so an error repeated for two themes of a file shows once.
      // The ids of both still reach `leftOut`, which reads the entries instead.
      const items = [...new Map(entries.map(({ item }) => [JSON.stringify(item), item])).values()]
      const hasErrors = items.some(({ kind }) => kind !== 'notice')
      const outcome = hasErrors ? (filesWithThemes.has(file) ? 'partial' : 'not-loaded') : 'notices'
      const leftOut = outcome === 'partial' ? [...new Set(entries.flatMap(({ themeId }) => themeId ?? []))] : []
      return { file, severity: hasErrors ? 'error' : 'warning', outcome, leftOut, items }
    },
  )
}
