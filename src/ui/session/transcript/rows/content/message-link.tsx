import type { ComponentProps } from 'react'
import { MarkdownLink } from '#ui/components/markdown/markdown-elements.tsx'

/** Only these leave the application: anything else could start a program on the person's computer. */
const safeProtocols = new Set(['http:', 'https:', 'mailto:'])

export function safeLink(href: string | undefined): string | undefined {
  if (!href || !URL.canParse(href)) return undefined
  return safeProtocols.has(new URL(href).protocol) ? href : undefined
}

/** A link in a message. It leads to a place in the text, or out of the application. */
export function MessageLink({ href, children, ...props }: ComponentProps<typeof MarkdownLink>) {
  if (!href?.startsWith('#') && !safeLink(href)) return children
  return (
    <MarkdownLink {...props} href={href}>
      {children}
    </MarkdownLink>
  )
}
