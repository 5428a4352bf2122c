/* Sizes and switches of the layout, in this browser's storage. Where that is off or full, they last until the reload. */
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'

const storageKey = (key: string) => `orvane.layout.${key}`

export function readStoredLayout(key: string): string | null {
  try {
    return localStorage.getItem(storageKey(key))
  } catch {
    return null
  }
}

/** The person has arranged something otherwise than views that are there already were drawn with. */
export const layoutChanges = new ListenerSet<void>()

/** Null removes it. */
export function storeLayout(key: string, value: number | boolean | null): void {
  const write = async () =>
    value === null ? localStorage.removeItem(storageKey(key)) : localStorage.setItem(storageKey(key), String(value))
  logFailure('storing the layout', write())
  layoutChanges.call()
}
