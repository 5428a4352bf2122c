import { useEffect, useLayoutEffect, useRef } from 'react'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'

interface FocusRegion {
  container: HTMLElement
  /** Answers whether the focus is inside now. */
  restore: () => boolean
}

const regions = new Map<string, FocusRegion>()
/** The region that somebody wants the focus in, until it has it. */
const request = createPageValue<string | null>(null)

/** Puts the focus back into a region, as soon as that can take it. */
export const requestRegionFocus = (regionId: string): void => request.set(regionId)

export const restoreRegionFocus = (regionId: string): boolean => regions.get(regionId)?.restore() ?? false

const isUsable = (element: HTMLElement | null | undefined): element is HTMLElement =>
  Boolean(element?.isConnected && !element.closest('[inert]') && element.getClientRects().length > 0)

type FindElement = () => HTMLElement | null | undefined

/** Lets other parts of the page put the focus back to where it was inside the container. */
export function useFocusRegion(
  regionId: string,
  container: HTMLElement | null,
  fallback: FindElement,
  preferred: FindElement,
): void {
  const find = useRef({ fallback, preferred })
  useLayoutEffect(() => {
    find.current = { fallback, preferred }
  })
  useLayoutEffect(() => {
    if (!container) return undefined
    let last: HTMLElement | undefined
    const remember = ({ target }: FocusEvent) => {
      if (target instanceof HTMLElement) last = target
    }
    const region: FocusRegion = {
      container,
      restore() {
        const inside = last && container.contains(last) ? last : undefined
        return [find.current.preferred(), inside, find.current.fallback()].some((candidate) => {
          if (!isUsable(candidate)) return false
          candidate.focus({ preventScroll: true })
          return container.contains(document.activeElement)
        })
      },
    }
    container.addEventListener('focusin', remember)
    regions.set(regionId, region)
    return () => {
      container.removeEventListener('focusin', remember)
      if (regions.get(regionId) === region) regions.delete(regionId)
    }
  }, [regionId, container])

  const asked = usePageValue(request)
  // With every drawing: what is to get the focus may only just be there.
  useEffect(() => {
    if (asked === regionId && restoreRegionFocus(regionId)) request.set(null)
  })
}
