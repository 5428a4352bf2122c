import { useLayoutEffect, useState } from 'react'
import { watchFitStage } from '#ui/components/fit/watch-fit-stage.ts'

/** The stage from which labels have their smallest width. */
export const mostCompactStage = 3

/** How far the tabs in a container are reduced for lack of room; 0 when there is enough. */
export function useTabFitStage(container: HTMLElement | null, isEnabled: boolean): number {
  const [stage, setStage] = useState(0)
  useLayoutEffect(() => {
    const tabList = container?.querySelector<HTMLElement>('[role="tablist"]')
    if (!container || !tabList || !isEnabled) return undefined
    const marked = [container, tabList]
    for (const element of marked) element.setAttribute('data-fits-tabs', '')
    const stop = watchFitStage(tabList, mostCompactStage, setStage)
    return () => {
      stop()
      for (const element of marked) element.removeAttribute('data-fits-tabs')
      setStage(0)
    }
  }, [container, isEnabled])
  return stage
}
