import { createPageValue } from '#ui/foundation/page-value.ts'

/** Numbers each opening of the dialog that imports from another app, so that each one begins anew. */
export const importAppsRequest = createPageValue<number | undefined>(undefined)

let openings = 0

export const openImportAppsDialog = (): void => importAppsRequest.set(++openings)
export const closeImportAppsDialog = (): void => importAppsRequest.set(undefined)
