/*
 * Builds theme listings for tests from the inside out: themes go into families and families into a
 * listing, with an id serving as name and empty errors and notices.
 */
import type { ListedTheme, Polarity } from '#common/themes/files/listed-theme.ts'
import type { ListedFamily, ThemeListing } from '#common/themes/theme-listing.ts'

export const themeOf = (id: string, polarity: Polarity = 'dark', vars = {}): ListedTheme => ({
  id,
  name: id,
  base: polarity,
  polarity,
  vars,
})

export const familyOf = (name: string, themes: ListedTheme[], fields: Partial<ListedFamily> = {}): ListedFamily => ({
  name,
  file: `${name}.json`,
  themes,
  ...fields,
})

export const listingOf = (...families: ListedFamily[]): ThemeListing => ({ families, errors: [], notices: [] })
