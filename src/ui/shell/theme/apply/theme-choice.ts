import { isThemeId } from '#contract/settings/texts.ts'
import type { Polarity } from '#common/themes/files/listed-theme.ts'

/**
 * The theme settings as they are stored. `themeMode` is `system`, `dark` or `light`; earlier builds also stored a
 * theme's id there.
 */
export interface ThemeSettings {
  themeMode?: string | null | undefined
  themeDark?: string | null | undefined
  themeLight?: string | null | undefined
}

export interface ThemeChoice {
  id: string
  /** What the person asked for; the theme always has it. */
  polarity: Polarity
}

/** Nothing for a theme that cannot be shown. */
export type FindPolarity = (userThemeId: string) => Polarity | undefined

const builtInPolarities: Readonly<Record<string, Polarity>> = { midnight: 'dark', dark: 'dark', light: 'light' }

export const findBuiltInPolarity = (id: string): Polarity | undefined =>
  Object.hasOwn(builtInPolarities, id) ? builtInPolarities[id] : undefined

const isPolarity = (text: unknown): text is Polarity => text === 'dark' || text === 'light'

export const isShortThemeId = (text: unknown): text is string =>
  typeof text === 'string' && text.length <= 64 && isThemeId(text)

/** The theme that the settings put on screen. A light system never gets a dark theme, nor the other way round. */
export function chooseTheme(
  { themeMode, themeDark, themeLight }: ThemeSettings,
  isSystemDark: () => boolean,
  findPolarity: FindPolarity,
): ThemeChoice {
  const slots = {
    dark: isShortThemeId(themeDark) ? themeDark : 'dark',
    light: isShortThemeId(themeLight) ? themeLight : 'light',
  }
  let appearance = isPolarity(themeMode) ? themeMode : undefined
  if (themeMode === 'midnight') {
    appearance = 'dark'
    if (!isShortThemeId(themeDark)) slots.dark = 'midnight'
  } else if (!appearance && themeMode !== 'system' && isShortThemeId(themeMode)) {
    appearance = findPolarity(themeMode)
    if (appearance) slots[appearance] = themeMode
  }
  const polarity = appearance ?? (isSystemDark() ? 'dark' : 'light')
  const id = slots[polarity]
  return { id: (findBuiltInPolarity(id) ?? findPolarity(id)) === polarity ? id : polarity, polarity }
}

/** The theme that the page's address names; nothing when it names none. */
export function chooseAddressTheme(address: URLSearchParams, findPolarity: FindPolarity): ThemeChoice | undefined {
  const id = address.get('theme')
  if (!isShortThemeId(id)) return undefined
  const builtIn = findBuiltInPolarity(id)
  if (builtIn) return { id, polarity: builtIn }
  const asked = address.get('themePolarity')
  const known = findPolarity(id)
  const polarity = isPolarity(asked) ? asked : (known ?? 'dark')
  return { id: known === polarity ? id : polarity, polarity }
}
