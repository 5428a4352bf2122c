import { createPageValue } from '#ui/foundation/page-value.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'

/** The tab in which the panel that the person works in fills the view. */
export const maximizedTab = createPageValue<string | null>(null)

/** On a phone, the panels that the person has left for the list, as the address says them. They stay open. */
export const leftPanels = createStoredValue('dashboardLeftPanels', (stored) =>
  typeof stored === 'string' ? stored : null,
)
