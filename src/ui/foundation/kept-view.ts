import { createContext, use, useCallback, useEffect, useEffectEvent } from 'react'
import { useIsMounted } from './helpers/use-is-mounted.ts'
import { createPageValue, type PageValue } from './page-value.ts'

/** A view that may be left, rest unseen, and come back as it was drawn. Nobody sees it meanwhile, and none of its commands run. */
export interface KeptView {
  readonly isShown: PageValue<boolean>
  /** How many things go on in it that nobody would see, or that end when the view is left. It isn't kept then. */
  readonly underWay: PageValue<number>
}

export const createKeptView = (): KeptView => ({ isShown: createPageValue(true), underWay: createPageValue(0) })

/** Around what is kept; everything else is shown for as long as it is there. */
export const KeptViewContext = createContext(createKeptView())

/** Whether the element is in a view that was left. It is still part of the page. */
export const isResting = (element: Element): boolean => element.closest('[data-resting]') !== null

/** The view around a component is not kept while this holds. */
export function useEndsWithView(isUnderWay: boolean): void {
  const { underWay } = use(KeptViewContext)
  useEffect(() => {
    if (!isUnderWay) return
    underWay.set(underWay.read() + 1)
    return () => underWay.set(underWay.read() - 1)
  }, [underWay, isUnderWay])
}

/** For effects: `begin` runs whenever the view comes into sight, and what it answers when the view is left. */
export function whileShown({ isShown }: KeptView, begin: () => (() => void) | void): () => void {
  let end: (() => void) | void
  const follow = () => {
    end?.()
    end = isShown.read() ? begin() : undefined
  }
  follow()
  const unsubscribe = isShown.subscribe(follow)
  return () => {
    unsubscribe()
    end?.()
  }
}

/** Runs when somebody comes back to the view, and not when it is drawn for the first time. */
export function useOnReturn(handler: () => void): void {
  const { isShown } = use(KeptViewContext)
  const handle = useEffectEvent(handler)
  useEffect(() => isShown.subscribe(() => isShown.read() && handle()), [isShown])
}

/** For what ends later: the function tells whether the person still has the component before them, and what it says. */
export function useIsSeen(): () => boolean {
  const { isShown } = use(KeptViewContext)
  const isMounted = useIsMounted()
  return useCallback(() => isMounted() && isShown.read(), [isMounted, isShown])
}
