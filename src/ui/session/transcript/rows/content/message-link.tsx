import type { ComponentProps, ReactNode } from 'react'
import { isText } from '#common/json/checks.ts'
import { parseEntityLink } from '#common/links/entity-link.ts'
import { parseAppUrl } from '#common/links/link-route.ts'
import { MarkdownLink } from '#ui/components/markdown/markdown-elements.tsx'
import { safeLink } from '#ui/foundation/links/external-address.ts'
import { findAppLinksInText } from '#ui/foundation/links/links-in-text.ts'
import { ItemLinkCard } from '#ui/providers/previews/item-link-card.tsx'
import { OrvaneLinkChip } from '#ui/tasks/resources/app-links/orvane-link-chip.tsx'

/** A link in a message or a note. It leads to a place in the text, to one in Orvane, or out of the application. */
export function MessageLink({ href, title, children, ...props }: ComponentProps<typeof MarkdownLink>) {
  if (href && parseEntityLink(href)) {
    return (
      <OrvaneLinkChip url={href} title={title} hasOwnText={!isReference(children)}>
        {children}
      </OrvaneLinkChip>
    )
  }
  if (!href?.startsWith('#') && !safeLink(href) && !parseAppUrl(href ?? '')) return children
  return (
    <ItemLinkCard href={href}>
      <MarkdownLink {...props} title={title} href={href}>
        {children}
      </MarkdownLink>
    </ItemLinkCard>
  )
}

/** Nobody has given the link a text: it only says where it leads. */
function isReference(children: ReactNode): boolean {
  const parts: unknown[] = [children].flat()
  if (!parts.every(isText)) return false
  const text = parts.join('')
  return findAppLinksInText(text).some(({ start, end }) => start === 0 && end === text.length)
}
