import { Slot } from '@radix-ui/react-slot'
import { createContext, use, type ReactElement, type ReactNode } from 'react'
import { HoverCard, HoverCardContent, HoverCardTrigger } from '#ui/components/surfaces/hover-cards.tsx'
import { late } from '#ui/foundation/start/lazy-module.tsx'
import { shortReference } from '#ui/work/rows/resource-label.ts'
import { useHoverSuppression } from '#ui/providers/previews/hover-suppression.ts'
import type { ShownLink } from '#ui/providers/previews/link-binding.ts'
import { previewLookupOf } from '#ui/providers/previews/preview-lookup.ts'

const PreviewCard = late(() => import('./preview-card.tsx'), 'PreviewCard')

/** True inside of a card: links in its text open no cards of their own, which would cover it. */
const InsideCardContext = createContext(false)

export interface PreviewHoverCardProps {
  link: ShownLink
  onOpenChange?: ((isOpen: boolean) => void) | undefined
  disabled?: boolean | undefined
  /** Cards of one group close each other. */
  group?: unknown
  side?: 'top' | 'right' | 'bottom' | 'left' | undefined
  /** Shown in place of what the host says of the item. */
  content?: ReactNode
  /** Wraps the trigger, for example in a menu. */
  wrapTrigger?: (trigger: ReactElement) => ReactElement
  /** The trigger; it has to take a ref. */
  children: ReactElement
}

/** Shows a linked issue or pull request while the pointer rests on the link. */
export function PreviewHoverCard(props: PreviewHoverCardProps) {
  const { link, onOpenChange, disabled = false, group, side, content, wrapTrigger, children } = props
  const { suppressed, suppress } = useHoverSuppression()
  const isInsideCard = use(InsideCardContext)
  if (isInsideCard || (!content && !previewLookupOf(link))) return wrapTrigger ? wrapTrigger(children) : children
  // Whoever presses the link goes on where that leads, and the card would lie over it.
  const trigger = (
    <HoverCardTrigger>
      <Slot onClick={suppress}>{children}</Slot>
    </HoverCardTrigger>
  )
  return (
    <HoverCard group={group} disabled={disabled || suppressed} {...(onOpenChange && { onOpenChange })}>
      {wrapTrigger ? wrapTrigger(trigger) : trigger}
      <HoverCardContent
        align="start"
        aria-label={link.title || (link.identifier ? shortReference(link.identifier) : link.url)}
        {...(side && { side })}
      >
        <InsideCardContext value>{content ?? <PreviewCard link={link} />}</InsideCardContext>
      </HoverCardContent>
    </HoverCard>
  )
}
