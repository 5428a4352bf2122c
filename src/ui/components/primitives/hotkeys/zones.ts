/** A region of the page with commands of its own. */
export interface KeyboardZoneRef {
  readonly name: string
}

const zonesByElement = new WeakMap<Element, readonly KeyboardZoneRef[]>()

const noZones: readonly KeyboardZoneRef[] = []

export const zoneAttribute = 'data-keyboard-zone'

/** Says which zones an element stands for: its own last, after those around it. */
export function bindZones(element: Element, zones: readonly KeyboardZoneRef[]): void {
  zonesByElement.set(element, zones)
}

/** The zones around an element, outermost first. */
export function zonesAround(element: Element | null): readonly KeyboardZoneRef[] {
  const region = element?.closest(`[${zoneAttribute}]`)
  return (region && zonesByElement.get(region)) ?? noZones
}
