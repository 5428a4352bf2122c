import { createPageValue } from '#ui/foundation/page-value.ts'

/** An opening of the dialog that imports from another app. Each one is new, and so is its dialog. */
export interface ImportAppsRequest {
  id: number
  openedFrom: string
}

export const importAppsRequest = createPageValue<ImportAppsRequest | undefined>(undefined)

let openings = 0

export const openImportAppsDialog = (openedFrom = 'command'): void =>
  importAppsRequest.set({ id: ++openings, openedFrom })
export const closeImportAppsDialog = (): void => importAppsRequest.set(undefined)
