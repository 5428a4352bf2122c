import { Slot } from '@radix-ui/react-slot'
import { createContext, use, type ReactElement, type ReactNode } from 'react'
import { HoverCard, HoverCardContent, HoverCardTrigger } from '#ui/components/surfaces/hover-cards.tsx'
import { late } from '#ui/foundation/start/lazy-module.tsx'
import { shortReference } from '#ui/work/rows/resource-label.ts'
import { useHoverSuppression } from '#ui/providers/previews/hover-suppression.ts'
import type { ShownLink } from '#ui/providers/previews/link-binding.ts'
import { previewLookupOf } from '#ui/providers/previews/preview-lookup.ts'

const PreviewCard = late(() => import('./preview-card.tsx'), 'PreviewCard')

/** The text of an item names others, whose cards would open over the one that is being read. */
const InsideCardContext = createContext(false)

export interface PreviewHoverCardProps {
  link: ShownLink
  onOpenChange?: ((isOpen: boolean) => void) | undefined
  disabled?: boolean | undefined
  /** Cards of one group close each other. */
  group?: unknown
  side?: 'top' | 'right' | 'bottom' | 'left' | undefined
  /** In place of what the host says of the item. */
  content?: ReactNode
  /** Gets the trigger, to put a menu around it. */
  wrapTrigger?: (trigger: ReactElement) => ReactElement
  /** One element that takes a ref. */
  children: ReactElement
}

/** Shows the issue or pull request of a link while the pointer rests on it. */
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
