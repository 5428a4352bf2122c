import { useCallback, useState } from 'react'
import { useScrollControls } from '../rows/scroll-controls.ts'
import { useEarlierPages, type EarlierPagesSource } from '../stream/use-history-pages.ts'

/** Leaves the person where they read while rows come in above or below. */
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

/** For pages that nobody else keeps an eye on. `loads` counts those that came. */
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
