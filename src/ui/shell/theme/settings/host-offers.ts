/*
 * Compares the bound host's theme families with the ones here and returns those worth offering,
 * each with a status. A family whose content hash is already here is skipped; the rest are judged
 * by ids, fingerprints, versions and whether the local copy came from a host.
 */
import { compareVersions } from '#common/text/version-order.ts'
import type { ListedTheme, Polarity } from '#common/themes/files/listed-theme.ts'
import type { ListedFamily, ThemeListing } from '#common/themes/theme-listing.ts'
import { fingerprintOf, isTakenThemeId } from '../list/theme-families.ts'
import { toPreviewTheme, type PreviewTheme } from './tile-states.ts'

/** A family of the bound host that this computer could take. */
export interface HostThemeOffer {
  file: string
  name: string
  preview: { kind: 'single'; theme: PreviewTheme }
  /** `update` is for a copy that came from a host; `newer` and `differs` are for one of the person's own. */
  status: 'install' | 'clash' | 'update' | 'older' | 'newer' | 'differs'
  version?: string
  local?: { file: string; contentHash: string | undefined; version?: string }
}

export function hostThemeOffers(
  hostFamilies: readonly ListedFamily[],
  listing: Pick<ThemeListing, 'families'>,
  findTheme: (id: string) => ListedTheme | undefined,
  preferred: Polarity,
  hostOwned: readonly string[],
): HostThemeOffer[] {
  function judge({ themes, version }: ListedFamily): Pick<HostThemeOffer, 'status' | 'local'> | undefined {
    const isIdentical = themes.every((theme) => fingerprintOf(findTheme(theme.id)) === fingerprintOf(theme))
    // A copy is a family with exactly the same ids, in whatever order, since `idsOf` sorts them.
    const copy = listing.families.find((family) => idsOf(family.themes) === idsOf(themes))
    if (!copy) {
      if (isIdentical) return undefined
      return { status: themes.some(({ id }) => isTakenThemeId(id) || findTheme(id)) ? 'clash' : 'install' }
    }
    const { file, contentHash } = copy
    const isOwned = hostOwned.includes(file)
    // Without a hash, a copy that no host gave can't be offered for replacement, so a difference
    // is reported as a clash without `local`.
    if (!isOwned && contentHash === undefined) return isIdentical ? undefined : { status: 'clash' }
    // Host 1.2.0 against 1.1.0 here gives an order above 0: `update` for an owned copy, `newer`
    // otherwise. If either version is missing, the order is 0.
    const order = version && copy.version ? compareVersions(version, copy.version) : 0
    // Identical themes are still offered when the host's version is higher.
    if (isIdentical && order <= 0) return undefined
    const local = { file, contentHash, ...(copy.version && { version: copy.version }) }
    if (order < 0) return { status: 'older', local }
    return { status: isOwned ? 'update' : order > 0 ? 'newer' : 'differs', local }
  }

  return hostFamilies.flatMap((family): HostThemeOffer[] => {
    const { file, name, themes, version, contentHash } = family
    const theme = themes.find(({ polarity }) => polarity === preferred) ?? themes[0]
    // Two missing hashes don't count as equal.
    const isHere = contentHash !== undefined && listing.families.some((here) => here.contentHash === contentHash)
    const verdict = theme && !isHere && judge(family)
    if (!verdict) return []
    const preview = { kind: 'single', theme: toPreviewTheme(theme) } as const
    return [{ file, name, preview, ...verdict, ...(version && { version }) }]
  })
}

const idsOf = (themes: readonly ListedTheme[]) =>
  themes
    .map(({ id }) => id)
    .toSorted()
    .join(' ')
