export interface RovingItem {
  element: HTMLElement
  key?: string | undefined
  zone: string
  isDefault: boolean
}

/** Where the focus was, so that it can be found again after a redraw, or in another row. */
export interface RovingPosition {
  key?: string | undefined
  zone?: string | undefined
  zoneIndex?: number | undefined
}

/** The items that can take the focus. One without a `data-roving-zone` on or around it belongs to the first zone. */
export function collectRovingItems(container: HTMLElement, zones: readonly string[]): RovingItem[] {
  return [...container.querySelectorAll<HTMLElement>('[data-roving-item]')].flatMap((element) => {
    const marked = element.closest<HTMLElement>('[data-roving-zone]')
    const zone = marked && container.contains(marked) ? marked.dataset.rovingZone : zones[0]
    const isOwn = element.closest('[data-roving-grid]') === container
    if (!isOwn || zone === undefined || !zones.includes(zone) || isOutOfReach(element, container)) return []
    return { element, key: element.dataset.rovingKey, zone, isDefault: element.hasAttribute('data-roving-default') }
  })
}

/**
 * Whether an item is hidden or disabled, by attributes alone, which cost no layout. What hides the whole grid takes no
 * item from it.
 */
function isOutOfReach(element: HTMLElement, container: HTMLElement): boolean {
  const hider = element.closest('[inert], [hidden]')
  return element.matches(':disabled') || (hider !== null && hider !== container && container.contains(hider))
}

export function positionOf(items: readonly RovingItem[], item: RovingItem): RovingPosition {
  return { key: item.key, zone: item.zone, zoneIndex: items.filter(({ zone }) => zone === item.zone).indexOf(item) }
}

/** The index of the item that is nearest to a position; -1 without items. */
export function findRestoreTarget(
  items: readonly Omit<RovingItem, 'element'>[],
  { key, zone, zoneIndex }: RovingPosition,
): number {
  const inZone = items.filter((item) => item.zone === zone)
  const candidates = inZone.length > 0 ? inZone : items
  const target =
    (key === undefined ? undefined : items.find((item) => item.key === key)) ??
    (zoneIndex === undefined ? undefined : inZone[Math.max(0, Math.min(zoneIndex, inZone.length - 1))]) ??
    candidates.find(({ isDefault }) => isDefault) ??
    candidates[0]
  return target ? items.indexOf(target) : -1
}
