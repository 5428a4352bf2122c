import { rowFocusAttribute } from './keyboard-lease.ts'

/** Names a column beside the list by its item. */
export const panelIdAttribute = 'data-preview-column-id'

/** A part of the page that the keyboard can go to as a whole. */
export const focusRegionAttribute = 'data-focus-region'

const findPanel = (id: string) => document.querySelector<HTMLElement>(`[${panelIdAttribute}="${CSS.escape(id)}"]`)

/** To where the person writes to the agent, or else to the panel. */
export function focusPanel(id: string): void {
  const panel = findPanel(id)
  const field = panel?.querySelector<HTMLElement>('textarea, [contenteditable="true"]')
  ;(field?.checkVisibility() ? field : panel)?.focus()
}

/** To the row of an item in the list, which need not draw it now. */
export function focusListRow(itemId: string): void {
  const row = document.querySelector<HTMLElement>(`[data-stage-card="${CSS.escape(itemId)}"] [${rowFocusAttribute}]`)
  const list = document.querySelector<HTMLElement>(`[${focusRegionAttribute}="list"]`)
  ;(row ?? list)?.focus({ preventScroll: true })
}

const listFocusRegions = (): HTMLElement[] =>
  [...document.querySelectorAll<HTMLElement>(`[${focusRegionAttribute}], [${panelIdAttribute}]`)].filter((region) =>
    region.checkVisibility(),
  )

/** The region after the one that has the focus, or before it; they go round. */
export function findNextRegion(direction: 1 | -1): HTMLElement | undefined {
  const regions = listFocusRegions()
  const current = regions.findIndex((region) => region.contains(document.activeElement))
  const from = current < 0 && direction < 0 ? 0 : current
  return regions.at((from + direction) % regions.length)
}
