/*
 * Turns the stored theme settings into an appearance and one theme per slot, and returns a
 * function that writes changes back. The appearance is not read directly but found by asking what
 * would be shown on a dark and on a light system. Writing goes through one store call per setting.
 */
import type { Polarity } from '#common/themes/files/listed-theme.ts'
import { chooseTheme } from '../apply/theme-choice.ts'
import { useSystemDark, useThemeSettings } from '../apply/theme-provider.tsx'
import { polarities, type Appearance, type ThemeCatalog, type ThemeValues } from './tile-states.ts'
import { useStoreThemeValue } from './use-store-theme-value.ts'

export type ChooseThemes = (choice: Partial<Record<Polarity, string>> & { appearance?: Appearance }) => void

const slotKeys = { dark: 'themeDark', light: 'themeLight' } as const

/** The appearance settings, and the way to change them. */
export function useThemeValues(catalog: ThemeCatalog): [ThemeValues, ChooseThemes] {
  const stored = useThemeSettings() ?? {}
  const store = useStoreThemeValue()
  // Plays through the choice for a given system, whatever the real one is.
  const onSystem = (isDark: boolean) =>
    chooseTheme(
      stored,
      () => isDark,
      (id) => catalog.get(id)?.polarity,
    )
  // If both answers have the same polarity, the system makes no difference and the appearance is
  // fixed. Otherwise it is 'system'.
  const [whenDark, whenLight] = [onSystem(true), onSystem(false)]
  const appearance = whenDark.polarity === whenLight.polarity ? whenDark.polarity : 'system'
  // Earlier builds stored a theme's id as the mode, where it would overrule what is chosen for its slot.
  const inMode = appearance !== 'system' && stored.themeMode !== appearance ? { [appearance]: whenDark.id } : undefined
  // The id found in the mode goes first, then the stored one, then the default theme named like
  // the slot.
  const slotOf = (slot: Polarity) => inMode?.[slot] ?? stored[slotKeys[slot]] ?? slot

  const choose: ChooseThemes = (choice) => {
    for (const slot of polarities) {
      // An id held in the mode is moved to its slot along with the new choice. With 'night' in the
      // mode, choosing 'day' for light writes themeDark 'night', themeLight 'day' and themeMode
      // 'dark'.
      const id = choice[slot] ?? inMode?.[slot]
      if (id !== undefined) store(slotKeys[slot], id)
    }
    // Without a new appearance or an id to move out of the mode, the stored mode is left alone.
    if (choice.appearance ?? inMode) store('themeMode', choice.appearance ?? appearance)
  }
  return [{ appearance, darkTheme: slotOf('dark'), lightTheme: slotOf('light'), systemIsDark: useSystemDark() }, choose]
}
