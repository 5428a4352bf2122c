import { useLayoutEffect, useRef, type ReactNode } from 'react'
import type { OnQuote } from './quote-locations.ts'
import styles from './quotable-message.module.css'

interface Quotable {
  messageId: string
  onQuote: OnQuote
}

const quotables = new WeakMap<Element, Quotable>()
const quotableAttribute = 'data-quotable'

/** The message that a place of the page belongs to, if passages of it can be quoted. */
export function quotableAround(node: Node): (Quotable & { element: Element }) | null | undefined {
  const start = node instanceof Element ? node : node.parentElement
  const element = start?.closest(`[${quotableAttribute}]`)
  const quotable = element ? quotables.get(element) : undefined
  return element && quotable && { ...quotable, element }
}

interface QuotableMessageProps {
  messageId: string
  /** Missing where nobody writes. */
  onQuote: OnQuote | undefined
  quoteDisabled?: boolean
  children: ReactNode
}

/** Lets the person quote what they select in a message. `QuoteSelection` offers it. */
export function QuotableMessage({ messageId, onQuote, quoteDisabled = false, children }: QuotableMessageProps) {
  const ref = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const element = ref.current
    if (!element || !onQuote || quoteDisabled) return
    quotables.set(element, { messageId, onQuote })
    return () => void quotables.delete(element)
  }, [messageId, onQuote, quoteDisabled])
  return (
    <div ref={ref} {...{ [quotableAttribute]: messageId }} className={styles.message}>
      {children}
    </div>
  )
}
