import { useLayoutEffect, useState } from 'react'
import { watchFitStage } from '#ui/components/fit/watch-fit-stage.ts'

/** From here on, labels have their compact width. */
export const mostCompactStage = 3

/** How far the tabs inside a container must give way: 0 while they have all the room they need. */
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
