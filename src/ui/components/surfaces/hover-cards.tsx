/*
 * Gives hover cards their look and their place on the page, on top of the shared anchor and panel.
 * A trigger wraps one element, and the content draws the panel for it, unless the coordinator
 * refuses. The side comes from the nearest context unless the caller names one.
 */
import { Slot } from '@radix-ui/react-slot'
import { createContext, use, type ComponentProps, type ReactElement, type Ref } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import { pageHoverCards } from '../primitives/hover-cards/hover-card-coordinator.ts'
import { HoverCardAnchor, HoverCardPanel, useHoverCard } from '../primitives/hover-cards/hover-card.tsx'
import { floatingSurface } from '../primitives/layers/anchored-layer.tsx'
import { TooltipProviderContext } from '../primitives/tooltip/tooltip-provider.tsx'
import styles from './hover-cards.module.css'

export { HoverCard } from '../primitives/hover-cards/hover-card.tsx'

/** Where the cards of a place open, such as to the right of a side bar. */
export const HoverCardSideContext = createContext<'top' | 'right' | 'bottom' | 'left'>('bottom')

/** `<HoverCardTrigger><a …/></HoverCardTrigger>`: one element that takes a ref. */
export const HoverCardTrigger = ({ children, ref }: { children: ReactElement; ref?: Ref<HTMLElement> }) => (
  <HoverCardAnchor {...(ref && { ref })}>
    <Slot data-slot="hover-card-trigger">{children}</Slot>
  </HoverCardAnchor>
)

export function HoverCardContent({
  align = 'center',
  side,
  sideOffset = 6,
  className,
  ...props
}: ComponentProps<typeof HoverCardPanel>) {
  // The hooks stand before the early return, since React needs them in the same order on every
  // render.
  const preferredSide = use(HoverCardSideContext)
  const { group } = use(TooltipProviderContext)
  // A ref to the trigger element. Its current element and the tooltip group together decide below
  // whether this card may open.
  const { trigger } = useHoverCard()
  // Another card of the group holds it.
  if (!pageHoverCards.mayOpenCard(trigger.current, group)) return null
  // `side` and `className` are taken out of `props`, so the spread can't undo the fallback or the
  // merged classes. It can still replace `data-slot`.
  return (
    <HoverCardPanel
      data-slot="hover-card-content"
      align={align}
      side={side ?? preferredSide}
      sideOffset={sideOffset}
      {...props}
      className={mergeClassNames(floatingSurface, styles.card, className)}
    />
  )
}
