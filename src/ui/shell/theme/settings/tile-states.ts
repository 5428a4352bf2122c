/*
 * Decides what each tile of the theme settings shows and says, without touching the interface. The
 * stored values are first resolved to one theme id per slot, and each tile is then compared with
 * those ids to find whether it is selected, pressed or in use and which preview it gets. The
 * labels are built afterwards from that state, so the states have to be computed first.
 */
import type { Translator } from '#contract/messages/translator.ts'
import type { ListedTheme, Polarity } from '#common/themes/files/listed-theme.ts'
import type { ThemeSource } from '../list/theme-sources.ts'
import { themeProblemSummary } from './problem-texts.ts'

export type Appearance = Polarity | 'system'

/**
 * Dark comes first, which decides the preview of a tile when a search through the slots could stop
 * at either.
 */
export const polarities: readonly Polarity[] = ['dark', 'light']

/**
 * Carries the few fields that identify a theme next to the full theme they were read from.
 */
export interface PreviewTheme extends Pick<ListedTheme, 'id' | 'base' | 'polarity'> {
  resolved: ListedTheme
}

export type TilePreview =
  | { kind: 'none' }
  | { kind: 'single'; theme: PreviewTheme }
  | { kind: 'split'; dark: PreviewTheme; light: PreviewTheme }

export interface TileState {
  tile: ThemeSource
  preview: TilePreview
  /** The tile's theme is on screen now. */
  inUse: boolean
  /** The tile's theme fills at least one slot. */
  selected: boolean
  assigned: Record<Polarity, boolean>
  /**
   * Stricter than selected: every slot that the tile can fill must be assigned to it.
   */
  pressed: boolean
}

/**
 * The two ids are taken as stored and may name a theme that is missing or has the other polarity.
 */
export interface ThemeValues {
  appearance: Appearance
  darkTheme: string
  lightTheme: string
  systemIsDark: boolean
}

/** Every theme that can be shown, by id. */
export type ThemeCatalog = ReadonlyMap<string, ListedTheme>

export function toPreviewTheme(resolved: ListedTheme): PreviewTheme {
  const { id, base, polarity } = resolved
  return { id, base, polarity, resolved }
}

export function themeTileStates(
  tiles: readonly ThemeSource[],
  { appearance, darkTheme, lightTheme, systemIsDark }: ThemeValues,
  catalog: ThemeCatalog,
): TileState[] {
  // Each slot's default theme is named like the slot.
  const resolve = (id: string, slot: Polarity) => (catalog.get(id)?.polarity === slot ? id : slot)
  // An id that is not in the catalog, or belongs to a theme of the other polarity, is replaced by
  // the slot's default. A light theme 'day' stored for dark becomes 'dark'.
  const slots = { dark: resolve(darkTheme, 'dark'), light: resolve(lightTheme, 'light') }
  const current = appearance === 'system' ? (systemIsDark ? 'dark' : 'light') : appearance
  const find = (id: string | undefined) => {
    const theme = id === undefined ? undefined : catalog.get(id)
    return theme && toPreviewTheme(theme)
  }

  // Under a fixed appearance, tiles without a theme for it are left out. Placeholders stay, so
  // that a file with problems can still be seen and removed.
  return tiles
    .filter((tile) => appearance === 'system' || tile.placeholder || tile[appearance] !== undefined)
    .map((tile): TileState => {
      // The resolved ids are always strings, so a slot that the tile leaves undefined never counts
      // as assigned.
      const assigned = { dark: tile.dark === slots.dark, light: tile.light === slots.light }
      const themes = { dark: find(tile.dark), light: find(tile.light) }
      const inUse = assigned[current]
      // With a fixed appearance only one slot matters, so selected, pressed and in use all mean
      // the same.
      if (appearance !== 'system') {
        return { tile, preview: single(themes[current]), assigned, inUse, selected: inUse, pressed: inUse }
      }
      const { dark, light } = themes
      // Prefers a slot that the tile really holds, and otherwise the one that suits the system
      // now.
      const shown = polarities.find((slot) => assigned[slot]) ?? current
      const selected = assigned.dark || assigned.light
      // The check for selected is needed because a tile without any theme would pass the test over
      // all slots.
      const pressed = selected && polarities.every((slot) => tile[slot] === undefined || assigned[slot])
      // A split needs both themes assigned and both found in the catalog. Otherwise one theme is
      // shown: the preferred slot's, then the dark one, then the light one, and 'none' if the
      // catalog has neither.
      const preview: TilePreview =
        assigned.dark && assigned.light && dark && light
          ? { kind: 'split', dark, light }
          : single(themes[shown] ?? dark ?? light)
      return { tile, preview, assigned, inUse, selected, pressed }
    })
}

const single = (theme: PreviewTheme | undefined): TilePreview => (theme ? { kind: 'single', theme } : { kind: 'none' })

export interface TileLabels {
  name: string
  slotLabel: Record<Polarity, string>
  bodyLabel: string
  tip?: string
  description: string
}

export function themeTileLabels(
  { tile, preview, inUse }: TileState,
  appearance: Appearance,
  isUpdateAvailable: boolean,
  t: Translator,
): TileLabels {
  // The tiles of a large family would all have its name.
  const isOneTheme = preview.kind === 'single' && !(tile.dark && tile.light)
  // A tile for just one theme carries that theme's name. One that fills both slots, or has no
  // preview, uses the label of its source.
  const name = isOneTheme ? preview.theme.resolved.name : tile.label.text
  const slotLabel = {
    dark: t('settings.theme.useWhenDark', { name }),
    light: t('settings.theme.useWhenLight', { name }),
  }
  // Parts that do not apply are falsy and drop out. If all do, the text is empty and the tile does
  // not refer to a description.
  const description = [
    appearance === 'system' && inUse && t('settings.theme.inUseNow'),
    tile.problems && themeProblemSummary(tile.problems, t).description,
    isUpdateAvailable && t('settings.theme.updateAvailable'),
  ]
    .filter(Boolean)
    .join('. ')
  if (appearance !== 'system') return { name, slotLabel, bodyLabel: t('settings.theme.use', { name }), description }
  // The label follows what a click does under 'system': it sets both slots if the tile has both
  // themes, and otherwise the one slot that it fills.
  const bodyLabel =
    tile.dark && tile.light ? t('settings.theme.useForBoth', { name }) : slotLabel[tile.dark ? 'dark' : 'light']
  return { name, slotLabel, bodyLabel, tip: bodyLabel, description }
}
