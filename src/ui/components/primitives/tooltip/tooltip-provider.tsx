import * as Toolkit from '@radix-ui/react-tooltip'
import { createContext, use, useEffect, useEffectEvent, useMemo, useRef, useState, type ReactNode } from 'react'
import { HoverCardContext } from '../hover-cards/hover-card-context.ts'
import { ContextCapture } from '../layers/context-bridge.tsx'
import { createExclusiveGroup, type ExclusiveGroup, type GroupMember } from './exclusive-group.ts'
import { createShownTips, type ShownTips } from './shown-tips.ts'

/** All tooltips share it: each root gives its own values to the contexts in it. */
export const useTooltipScope = Toolkit.createTooltipScope()

interface TooltipSurroundings {
  /** In milliseconds. */
  delayDuration: number
  /** Missing where there is no provider: each tooltip then brings its own. */
  shownTips?: ShownTips
  group?: ExclusiveGroup | undefined
}

export const TooltipProviderContext = createContext<TooltipSurroundings>({ delayDuration: 500 })

export interface TooltipProviderProps {
  /** How long the pointer rests before a tooltip shows, in milliseconds; else that of the provider around this one. */
  delayDuration?: number
  /** For how long after one tooltip the next ones show at once. */
  skipDelayDuration?: number
  /** At most one tooltip or hover card is open among the children. */
  exclusiveCards?: boolean
  /** A tooltip closes when the pointer leaves its trigger, even towards the tooltip. */
  disableHoverableContent?: boolean
  children: ReactNode
}

export function TooltipProvider({ delayDuration, exclusiveCards = false, children, ...timing }: TooltipProviderProps) {
  const surroundings = use(TooltipProviderContext)
  const delay = delayDuration ?? surroundings.delayDuration
  const scope = useTooltipScope(undefined)
  const [group] = useState(createExclusiveGroup)
  const [shownTips] = useState(createShownTips)
  const value = useMemo(
    () => ({ delayDuration: delay, shownTips, group: exclusiveCards ? group : undefined }),
    [delay, shownTips, group, exclusiveCards],
  )
  return (
    <Toolkit.Provider {...scope} {...timing} delayDuration={delay}>
      <ContextCapture
        scope={scope.__scopeTooltip}
        onCapture={(bridge) => shownTips.attach(bridge.map(([, held]) => held))}
      />
      <TooltipProviderContext value={value}>{children}</TooltipProviderContext>
    </Toolkit.Provider>
  )
}

/** Lets something that shows like a tooltip take part in the provider's rule that at most one is open. */
export function useExclusiveTip(open: boolean, dismiss: () => void): void {
  const { group } = use(TooltipProviderContext)
  const card = use(HoverCardContext)
  const member = useRef<GroupMember | null>(null)
  const close = useEffectEvent(dismiss)

  useEffect(() => {
    if (!group) return
    member.current = {
      dismiss: () => close(),
      anchor: () => card?.anchor() ?? null,
      contains: (node) => card?.contains(node) ?? false,
    }
    return group.join(member.current)
  }, [group, card])

  useEffect(() => {
    if (open && member.current) group?.tipOpened(member.current, member.current.anchor())
  }, [open, group])
}
