import { createContext, use, useMemo, type ReactNode } from 'react'

interface HiddenScopeFlags {
  hidden: boolean
  attachDeferred: boolean
  closed: boolean
  autoFocusAllowed: boolean
}

const HiddenContext = createContext<HiddenScopeFlags>({
  hidden: false,
  attachDeferred: false,
  closed: false,
  autoFocusAllowed: true,
})

export interface HiddenScopeProps {
  hidden: boolean
  reason: 'closed' | 'out-of-view'
  /** While it is hidden, what is heavy inside waits before it attaches, such as a terminal. */
  defersAttach?: boolean
  allowsAutoFocus?: boolean
  children: ReactNode
}

/** Tells the views inside a pane that nobody sees them. It hides nothing itself, and no inner scope can undo it. */
export function HiddenScope({
  hidden,
  reason,
  defersAttach = false,
  allowsAutoFocus = true,
  children,
}: HiddenScopeProps) {
  const outer = use(HiddenContext)
  const flags = useMemo(
    () => ({
      hidden: outer.hidden || hidden,
      attachDeferred: outer.attachDeferred || (hidden && defersAttach),
      closed: outer.closed || (hidden && reason === 'closed'),
      autoFocusAllowed: outer.autoFocusAllowed && allowsAutoFocus,
    }),
    [outer, hidden, reason, defersAttach, allowsAutoFocus],
  )
  return <HiddenContext value={flags}>{children}</HiddenContext>
}

export const useIsHidden = (): boolean => use(HiddenContext).hidden
export const useIsAttachDeferred = (): boolean => use(HiddenContext).attachDeferred
/** @uncalled */
export const useIsClosed = (): boolean => use(HiddenContext).closed
export const useIsAutoFocusAllowed = (): boolean => use(HiddenContext).autoFocusAllowed

/** The layout has put the pane's elements back into the page, which loses such things as how far they were scrolled. */
export type RelayoutSubscription = (listener: () => void) => () => void

export const RelayoutContext = createContext<RelayoutSubscription | null>(null)

/** Null outside of a dock panel. @uncalled */
export const useRelayoutSubscription = (): RelayoutSubscription | null => use(RelayoutContext)
