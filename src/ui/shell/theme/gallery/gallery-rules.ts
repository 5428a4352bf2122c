/*
 * Holds the gallery's decisions as functions that depend on nothing but their arguments: the order
 * of the entries, the installed file that belongs to each, the slots that a chosen theme fills and
 * the card that a key leads to. None of them changes what it is given.
 */
import type { ListedTheme, Polarity } from '#common/themes/files/listed-theme.ts'
import type { GalleryEntry, ListedFamily } from '#common/themes/theme-listing.ts'

/** Sorts the gallery by rank. Among entries without one, families that serve both slots come first. */
export function sortGalleryEntries(
  entries: readonly GalleryEntry[],
  order: string,
  compareTexts: (a: string, b: string) => number,
): GalleryEntry[] {
  // Entries without a rank get the same huge number, so they follow the ranked ones and differ by
  // 0 among themselves. A rank of 0 is kept, as `??` replaces only a missing one.
  const rankOf = ({ featured }: GalleryEntry) => (order === 'featured' ? featured : undefined) ?? Number.MAX_VALUE
  const slotsOf = ({ themes }: GalleryEntry) =>
    order === 'name' ? 0 : new Set(themes.map(({ polarity }) => polarity)).size
  // The first difference that is not 0 decides. The slug comes last to give entries of the same
  // name a fixed order.
  return entries.toSorted(
    (a, b) =>
      Number(a.needsNewerOrvane ?? false) - Number(b.needsNewerOrvane ?? false) ||
      rankOf(a) - rankOf(b) ||
      slotsOf(b) - slotsOf(a) ||
      compareTexts(a.name, b.name) ||
      compareTexts(a.slug, b.slug),
  )
}

export type GalleryInstallState =
  | { file: string; state: 'installed' | 'modified' }
  | { file: string; state: 'outdated'; version: string }

/** Finds the installed copy of each entry, by its slug: the first file, by name, that has all of its themes. */
export function matchInstalledGalleryThemes(
  entries: readonly GalleryEntry[],
  files: readonly Pick<ListedFamily, 'file' | 'themes' | 'contentHash'>[],
): Map<string, GalleryInstallState> {
  // Compares plain character codes, so which file comes first does not depend on the locale.
  const sorted = files
    .toSorted((a, b) => (a.file < b.file ? -1 : 1))
    .map(({ file, contentHash, themes }) => ({ file, contentHash, ids: new Set(themes.map(({ id }) => id)) }))
  const states = new Map<string, GalleryInstallState>()
  for (const { slug, themes, sha256, versions, needsNewerOrvane } of entries) {
    // `every` is true for an empty list, so without the length check an entry without themes would
    // match the first file.
    const copy = themes.length > 0 && sorted.find(({ ids }) => themes.every(({ id }) => ids.has(id)))
    if (!copy) continue
    const { file, contentHash } = copy
    // The version whose hash equals the file's. It is not looked for when the entry needs a newer
    // version, so a differing copy then counts as modified, not outdated.
    const version = needsNewerOrvane ? undefined : Object.keys(versions).find((key) => versions[key] === contentHash)
    if (contentHash === sha256) states.set(slug, { file, state: 'installed' })
    else states.set(slug, version === undefined ? { file, state: 'modified' } : { file, state: 'outdated', version })
  }
  return states
}

export interface SlotPlan {
  slots: Partial<Record<Polarity, string>>
  /** The appearance has to change for the theme to be seen. */
  appearance?: Polarity
  /** Which confirmation fits. */
  label: 'named' | 'both' | 'plain'
}

type SlotTheme = Pick<ListedTheme, 'id' | 'polarity'>

export function planGallerySlots(
  clicked: SlotTheme,
  { themes }: { themes: readonly SlotTheme[] },
  appearance: Polarity | 'system',
): SlotPlan {
  const own = { [clicked.polarity]: clicked.id }
  if (themes.length <= 1) {
    const isHidden = appearance !== 'system' && appearance !== clicked.polarity
    return { slots: own, ...(isHidden && { appearance: clicked.polarity }), label: 'named' }
  }
  // The order of `themes` matters: a caller that wants the clicked theme taken has to put it first
  // in its polarity.
  const firstOf = (wanted: Polarity) => themes.find(({ polarity }) => polarity === wanted)?.id
  if (appearance === 'system') {
    const [dark, light] = [firstOf('dark'), firstOf('light')]
    return { slots: { ...(dark && { dark }), ...(light && { light }) }, label: dark && light ? 'both' : 'plain' }
  }
  // A fixed appearance fills only its own slot. If the family has nothing for it, the clicked
  // theme is taken and the appearance changes to match: dark themes only, under light, give a dark
  // slot and `dark`.
  const id = firstOf(appearance)
  return id
    ? { slots: { [appearance]: id }, label: 'plain' }
    : { slots: own, appearance: clicked.polarity, label: 'plain' }
}

/** The card that a key moves the focus to; nothing when it stays. */
export function galleryGridMove(key: string, index: number, count: number, columns: number): number | undefined {
  const isInLastRow = Math.floor(index / columns) === Math.floor((count - 1) / columns)
  // With 7 cards in 3 columns, Down from 4 aims at 7 and is held at 6, the last card. From the
  // last row it gives the index itself, which counts as staying.
  const target = new Map([
    ['ArrowRight', index + 1],
    ['ArrowLeft', index - 1],
    ['ArrowDown', isInLastRow ? index : Math.min(index + columns, count - 1)],
    ['ArrowUp', index - columns],
    ['Home', 0],
    ['End', count - 1],
  ]).get(key)
  // Left from the first card gives -1 and Right from the last gives `count`; both are refused, so
  // the focus does not wrap around.
  return target === undefined || target < 0 || target >= count || target === index ? undefined : target
}
