import { parseJson } from '#common/json/read.ts'
import { createPageValue, type PageValue } from './page-value.ts'

/** A value of the whole page that the browser keeps. Other windows of the same back end share it. */
export interface StoredValue<Value> extends Omit<PageValue<Value>, 'set'> {
  /** Gets the value as it is stored now, which another window may have changed. What could not be stored counts as well. */
  update: (change: (stored: Value) => Value) => void
}

/** `parse` gets whatever lies there: it may be of another version, or nothing. */
export function createStoredValue<Value>(key: string, parse: (stored: unknown) => Value): StoredValue<Value> {
  const storageKey = `orvane.${key}`
  const readStorage = () => parse(parseJson(localStorage.getItem(storageKey) ?? ''))
  const value = createPageValue(readStorage())
  /** False while the browser has no room: then only this page has the latest value. */
  let isStored = true
  window.addEventListener('storage', (event) => {
    if (event.key === storageKey && isStored) value.set(readStorage())
  })
  return {
    ...value,
    update(change) {
      const next = change(isStored ? readStorage() : value.read())
      value.set(next)
      try {
        localStorage.setItem(storageKey, JSON.stringify(next))
        isStored = true
      } catch (err) {
        // The page goes on with it, and only the next one doesn't know it.
        isStored = false
        reportError(err)
      }
    },
  }
}
