/*
 * Computes the next selection of a list from the last one and an action, without changing either.
 * The anchor stays put while a range or single rows are added, so that a later shift click still
 * measures from it.
 */
import { hashKey } from '@tanstack/react-query'

export interface ListSelection<Key> {
  selection: readonly Key[]
  /** Where a range begins. */
  anchor: Key | null
}

export type ListSelectionAction<Key> =
  | { type: 'reset'; to: Key | null }
  | { type: 'select-all'; keys: readonly Key[] }
  | { type: 'activate'; key: Key; modifiers: { shift?: boolean; meta?: boolean }; order: readonly Key[] }
  | { type: 'step'; order: readonly Key[]; delta: number }

/** Keys may be records, so they are compared by value. */
function indexOf<Key>(keys: readonly Key[], key: Key | null | undefined): number {
  // The wrapping array gives an undefined key a hash as well, equal to that of null.
  const hash = hashKey([key])
  return keys.findIndex((each) => hashKey([each]) === hash)
}

const only = <Key>(key: Key | null): ListSelection<Key> => ({ selection: key === null ? [] : [key], anchor: key })

export function listSelectionReducer<Key>(
  state: ListSelection<Key>,
  action: ListSelectionAction<Key>,
): ListSelection<Key> {
  const { selection, anchor } = state
  switch (action.type) {
    case 'reset':
      return only(action.to)
    case 'select-all':
      return { selection: action.keys, anchor: action.keys[0] ?? null }
    case 'activate': {
      const { key, modifiers, order } = action
      if (modifiers.shift && anchor !== null) {
        const ends = [indexOf(order, anchor), indexOf(order, key)]
        // If either end has left the list there is no range, and the action goes on as a meta or
        // plain click.
        if (!ends.includes(-1)) return { selection: order.slice(Math.min(...ends), Math.max(...ends) + 1), anchor }
      }
      if (!modifiers.meta) return only(key)
      const at = indexOf(selection, key)
      if (at < 0) return { selection: [...selection, key], anchor }
      // The last selected row can't be toggled off.
      return selection.length === 1 ? state : { selection: selection.toSpliced(at, 1), anchor }
    }
    case 'step': {
      const { order, delta } = action
      // Moves on from the last selected key when going forward, and from the first when going
      // back.
      const from = indexOf(order, delta < 0 ? selection[0] : selection.at(-1))
      // Without a starting row, a step forward lands on the first row and a step back on the last.
      // A step past either end finds no key and changes nothing.
      const key = from < 0 ? order.at(delta < 0 ? -1 : 0) : order[from + delta]
      return key === undefined ? state : only(key)
    }
  }
}
