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

export const listFocusRegions = (): HTMLElement[] =>
  [...document.querySelectorAll<HTMLElement>(`[${focusRegionAttribute}], [${panelIdAttribute}]`)].filter((region) =>
    region.checkVisibility(),
  )
