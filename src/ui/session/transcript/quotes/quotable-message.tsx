import { useLayoutEffect, useRef, type ReactNode } from 'react'
import type { OnQuote } from './quote-locations.ts'
import styles from './quotable-message.module.css'

interface Quotable {
  messageId: string
  onQuote: OnQuote
}

const quotables = new WeakMap<Element, Quotable>()
const quotableAttribute = 'data-quotable'

/** The message that contains a node; null or undefined when it can't be quoted. */
export function quotableAround(node: Node): (Quotable & { element: Element }) | null | undefined {
  const start = node instanceof Element ? node : node.parentElement
  const element = start?.closest(`[${quotableAttribute}]`)
  const quotable = element ? quotables.get(element) : undefined
  return element && quotable && { ...quotable, element }
}

interface QuotableMessageProps {
  messageId: string
  /** Missing where there is no composer. */
  onQuote: OnQuote | undefined
  quoteDisabled?: boolean
  children: ReactNode
}

/** Marks a message whose selected text can be quoted. `QuoteSelection` offers that. */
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
