import { createStoredValue } from '#ui/foundation/stored-value.ts'

/** The person wants to see only what is open beside the list. */
export const listCollapsed = createStoredValue('dashboardListHidden', (stored) => stored === true)
