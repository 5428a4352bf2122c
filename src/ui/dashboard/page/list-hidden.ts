import { createStoredValue } from '#ui/foundation/stored-value.ts'

/** The person wants to see only what is open beside the list. */
export const listHidden = createStoredValue('dashboardListHidden', (stored) => stored === true)
