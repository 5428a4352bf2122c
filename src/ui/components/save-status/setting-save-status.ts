import { useLayoutEffect, useSyncExternalStore } from 'react'
import { settingWrites } from '#ui/foundation/settings/app-settings.ts'
import { createSaveStatusStore, type SaveStatus, type SaveStatusStore } from './save-status-store.ts'
import { reportSaveFailure } from './use-save-status.ts'

/** One per storage key, however many controls change it. */
const stores = new Map<string, SaveStatusStore>()
/** What each setting is called where it was last shown. */
const labels = new Map<string, string>()

function storeOf(key: string): SaveStatusStore {
  const known = stores.get(key)
  if (known) return known
  const store = createSaveStatusStore({ onLateFailure: (reason) => reportSaveFailure(labels.get(key), reason) })
  stores.set(key, store)
  return store
}

settingWrites.add(({ key, done }) => void storeOf(key).track(done))

/** A change that wasn't accepted, and so never reached the place where the setting is kept. */
export const reportRefusedChange = (key: string, reason: string | undefined): void =>
  void storeOf(key).track(Promise.reject(new Error(reason)))

/** How the last change of a setting went, wherever in this page it was made. */
export function useSaveTracker(key: string, label?: string): SaveStatus {
  const { subscribe, getSnapshot } = storeOf(key)
  useLayoutEffect(() => {
    if (label) labels.set(key, label)
  }, [key, label])
  return useSyncExternalStore(subscribe, getSnapshot)
}
