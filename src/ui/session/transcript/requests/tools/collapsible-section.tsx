/*
 * Draws a labelled section that the reader can fold and that a caller can open from outside. The
 * component holds the open state itself, and the force flag acts on it only when the flag changes,
 * so a reader can still close a section while it is forced.
 */
import { ChevronRight } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import {
  Collapsible,
  CollapsibleContent,
  CollapsibleTrigger,
} from '#ui/components/primitives/collapsible/collapsible.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import styles from './collapsible-section.module.css'

interface CollapsibleSectionProps {
  label: string
  defaultOpen?: boolean
  /** Opens the section when it turns true; it stays open when it turns false. */
  forceOpen?: boolean
  /** The id by which the search finds the section. */
  segmentId?: string
  children: ReactNode
}

export function CollapsibleSection({
  label,
  defaultOpen = true,
  forceOpen = false,
  segmentId,
  children,
}: CollapsibleSectionProps) {
  const [isOpen, setOpen] = useState(defaultOpen || forceOpen)
  const [wasForced, setWasForced] = useState(forceOpen)
  // Setting state during the render makes React render again before it shows the stale state.
  // Storing the new flag ends the loop, because the next pass finds both equal.
  if (wasForced !== forceOpen) {
    setWasForced(forceOpen)
    if (forceOpen) setOpen(true)
  }
  return (
    <Collapsible open={isOpen} onOpenChange={setOpen}>
      <CollapsibleTrigger data-chat-search-skip className={styles.trigger}>
        <ChevronRight aria-hidden className={iconClass('sm', styles.chevron)} />
        {label}
      </CollapsibleTrigger>
      <CollapsibleContent>
        <div data-chat-search-segment={segmentId} className={styles.content}>
          {children}
        </div>
      </CollapsibleContent>
    </Collapsible>
  )
}
