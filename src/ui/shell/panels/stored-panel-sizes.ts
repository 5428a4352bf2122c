/*
 * Keeps the sizes of panels in one page value per layout key, which starts from local storage if a
 * storage key is given. A resize goes through validation, then perhaps to storage, and then into
 * the shared value, from which each user of the layout picks the panels it draws.
 */
import { useCallback, useMemo } from 'react'
import { finiteNumberOf, parseJson, recordOf } from '#common/json/read.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { createPageValue, usePageValue, type PageValue } from '#ui/foundation/page-value.ts'

/** How much of the room each panel has beside the others, by its id. */
export type PanelSizes = Readonly<Record<string, number>>

const layouts = new Map<string, PageValue<PanelSizes>>()

function validSizes(sizes: unknown): PanelSizes {
  const entries = Object.entries(recordOf(sizes) ?? {})
  return Object.fromEntries(
    entries.flatMap(([id, size]): [string, number][] => {
      const number = finiteNumberOf(size)
      return number !== undefined && number > 0 ? [[id, number]] : []
    }),
  )
}

/**
 * Storage is read only when a layout key is first asked for; later calls get the same value,
 * whatever storage key they pass.
 */
const layoutOf = (key: string, storageKey: string | undefined) =>
  layouts.getOrInsertComputed(key, () =>
    createPageValue(validSizes(storageKey && parseJson(localStorage.getItem(storageKey) ?? ''))),
  )

/** The sizes of panels side by side. All that have the same layout key share them while the page is open. */
export function useStoredPanelSizes(
  layoutKey: string,
  panelIds: readonly string[],
  storageKey?: string,
  persistedIds = panelIds,
): { weights: PanelSizes; onResize: (sizes: PanelSizes) => void } {
  const layout = layoutOf(layoutKey, storageKey)
  const sizes = usePageValue(layout)
  // Joined to text, so that a new array with the same ids doesn't undo the memo.
  const ids = panelIds.join('\n')
  const persisted = persistedIds.join('\n')
  return {
    weights: useMemo(
      () => Object.fromEntries(ids.split('\n').flatMap((id) => (sizes[id] === undefined ? [] : [[id, sizes[id]]]))),
      [sizes, ids],
    ),
    onResize: useCallback(
      (resized: PanelSizes) => {
        const valid = validSizes(resized)
        const storedIds = persisted.split('\n')
        // Stores all the persisted panels or none: with "a" and "b" persisted, a resize to { a: 2
        // } changes only the page's value.
        if (storageKey && storedIds.every((id) => valid[id] !== undefined)) {
          const text = JSON.stringify(Object.fromEntries(storedIds.map((id) => [id, valid[id]])))
          logFailure(
            'storing the sizes of panels',
            Promise.try(() => localStorage.setItem(storageKey, text)),
          )
        }
        // Merged, so panels not drawn now keep their size: { a: 1, b: 1 } resized by { b: 3 }
        // gives { a: 1, b: 3 }.
        layout.set({ ...layout.read(), ...valid })
      },
      [layout, storageKey, persisted],
    ),
  }
}
