import type { ComponentProps } from 'react'
import { MarkdownLink } from '#ui/components/markdown/markdown-elements.tsx'
import { safeLink } from '#ui/foundation/links/external-address.ts'

/** A link in a message. It leads to a place in the text, or out of the application. */
export function MessageLink({ href, children, ...props }: ComponentProps<typeof MarkdownLink>) {
  if (!href?.startsWith('#') && !safeLink(href)) return children
  return (
    <MarkdownLink {...props} href={href}>
      {children}
    </MarkdownLink>
  )
}
