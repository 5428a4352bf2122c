import { useCallback, useState } from 'react'
import { useScrollControls } from '../rows/scroll-controls.ts'
import { useEarlierPages, type EarlierPagesSource } from '../stream/use-history-pages.ts'

/** Answers a function that runs a load and keeps the visible rows in place while rows are added. */
export function useHold(): <Value>(load: () => Promise<Value>) => Promise<Value> {
  const { holdFirstVisibleRow } = useScrollControls()
  return useCallback(
    async (load) => {
      const release = holdFirstVisibleRow()
      try {
        return await load()
      } finally {
        release()
      }
    },
    [holdFirstVisibleRow],
  )
}

export function useHeldEarlierPages(pages: EarlierPagesSource) {
  const hold = useHold()
  const { loadEarlier, loadAllEarlier, ...rest } = useEarlierPages(pages)
  return {
    ...rest,
    loadEarlier: useCallback(() => hold(loadEarlier), [hold, loadEarlier]),
    loadAllEarlier: useCallback(() => hold(loadAllEarlier), [hold, loadAllEarlier]),
  }
}

export type PageControlState = 'hidden' | 'idle' | 'loading' | 'error'

/** The state of loading pages that have no store of their own. `loads` counts the loaded pages. */
export function usePageLoadState(loader: () => Promise<unknown>) {
  const hold = useHold()
  const [{ state, loads }, setLoad] = useState<{ state: PageControlState; loads: number }>({ state: 'idle', loads: 0 })
  const press = async () => {
    if (state === 'loading') return
    setLoad({ state: 'loading', loads })
    try {
      await hold(loader)
      setLoad({ state: 'idle', loads: loads + 1 })
    } catch {
      setLoad({ state: 'error', loads })
    }
  }
  return { state, loads, press }
}
