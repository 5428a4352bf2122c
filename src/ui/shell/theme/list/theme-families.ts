/*
 * Turns a listing of theme files into the families that a page can show. `separateTakenThemes`
 * drops themes whose ids belong to built-in ones and attaches each file's problems to its family.
 * `reuseThemeFamilies` compares such families with earlier ones and gives back the old objects
 * where nothing differs, with JSON texts as the measure of equality for themes and problems.
 */
import { builtInThemeIds, type BuiltInThemeId } from '#common/themes/colors/palettes.ts'
import { polarityOf, type ListedTheme } from '#common/themes/files/listed-theme.ts'
import type { ThemeListing } from '#common/themes/theme-listing.ts'
import { groupThemeProblems, type TakenTheme, type ThemeFileProblems } from './theme-problems.ts'

export interface PageThemeFamily {
  name: string
  /** Missing for Orvane's own. */
  file?: string
  /** Only those that can be used. */
  themes: ListedTheme[]
  problems?: ThemeFileProblems
}

const builtIn = (id: BuiltInThemeId, name: string): ListedTheme => ({
  id,
  name,
  base: id,
  polarity: polarityOf(id),
  vars: {},
})

/**
 * These have no `file`, so the comparison with earlier families finds them by name.
 */
export const builtInFamilies: readonly PageThemeFamily[] = [
  { name: 'Orvane', themes: [builtIn('dark', 'Orvane'), builtIn('light', 'Orvane')] },
  { name: 'Midnight', themes: [builtIn('midnight', 'Midnight')] },
]

export const isTakenThemeId = (id: string): boolean => builtInThemeIds.some((taken) => taken === id)

/** The reader of theme files writes a theme's fields in one order, so equal themes give equal texts. */
export const fingerprintOf = (content: ListedTheme | ListedTheme[] | ThemeFileProblems | undefined): string =>
  JSON.stringify(content ?? null)

/** The usable families, then an entry without themes for each file that has only problems. */
export function separateTakenThemes(listing: ThemeListing): { families: PageThemeFamily[]; taken: TakenTheme[] } {
  // Collected from the full listing, because the filter below removes these themes and the
  // problems still have to name them.
  const taken = listing.families.flatMap(({ file, themes }) =>
    themes.filter(({ id }) => isTakenThemeId(id)).map(({ id }) => ({ file, themeId: id })),
  )
  // A file whose themes are all taken drops out here. It returns through `unusable`, without
  // themes, if a problem is grouped under it.
  const kept = listing.families
    .map(({ name, file, themes }) => ({ name, file, themes: themes.filter(({ id }) => !isTakenThemeId(id)) }))
    .filter(({ themes }) => themes.length > 0)
  const keptFiles = new Set(kept.map(({ file }) => file))
  const allProblems = groupThemeProblems(listing, taken, keptFiles)
  const usable = kept.map((family) => {
    const problems = allProblems.find(({ file }) => file === family.file)
    return problems ? { ...family, problems } : family
  })
  const unusable = allProblems
    .filter(({ file }) => !keptFiles.has(file))
    .map((problems) => ({ name: problems.file, file: problems.file, themes: [], problems }))
  return { families: [...usable, ...unusable], taken }
}

/** Keeps the objects of what did not change, so that views which go by identity are not drawn again. */
export function reuseThemeFamilies(
  families: readonly PageThemeFamily[],
  previous: readonly PageThemeFamily[],
): PageThemeFamily[] {
  // Keyed by theme id across all families, so an unchanged theme keeps its object even when it
  // moves to another file.
  const oldThemes = new Map(previous.flatMap(({ themes }) => themes.map((theme) => [theme.id, theme] as const)))
  const oldFamilies = new Map(previous.map((family) => [family.file ?? family.name, family]))
  return families.map((family) => {
    const themes = family.themes.map((theme) => {
      const old = oldThemes.get(theme.id)
      return old && fingerprintOf(old) === fingerprintOf(theme) ? old : theme
    })
    // Compares by identity and position. Unchanged themes were swapped for their old objects
    // above, so the old family matches only if it has the same themes in the same order.
    const hasThemesOf = (other: PageThemeFamily) =>
      other.themes.length === themes.length && other.themes.every((theme, index) => theme === themes[index])
    const old = oldFamilies.get(family.file ?? family.name)
    // Without an old family the first comparison is already false, which is why the later ones can
    // read `old` directly.
    const isUnchanged =
      old?.name === family.name &&
      old.file === family.file &&
      hasThemesOf(old) &&
      fingerprintOf(old.problems) === fingerprintOf(family.problems)
    if (isUnchanged) return old
    // If one of two themes changed, the family becomes a new object that holds the old object of
    // the other. The copy leaves the family passed in untouched, and is skipped when no theme was
    // swapped.
    return hasThemesOf(family) ? family : { ...family, themes }
  })
}
