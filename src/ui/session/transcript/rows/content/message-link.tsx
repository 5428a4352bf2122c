import type { ComponentProps, ReactNode } from 'react'
import { isText } from '#common/json/checks.ts'
import { parseEntityLink } from '#common/links/entity-link.ts'
import { fileUrlToPath, percentDecode } from '#common/links/file-url.ts'
import { parseAppUrl } from '#common/links/link-route.ts'
import { MarkdownLink } from '#ui/components/markdown/markdown-elements.tsx'
import { safeLink } from '#ui/foundation/links/external-address.ts'
import { findAppLinksInText } from '#ui/foundation/links/links-in-text.ts'
import { ItemLinkCard } from '#ui/providers/previews/item-link-card.tsx'
import { OrvaneLinkChip } from '#ui/tasks/resources/app-links/orvane-link-chip.tsx'
import { parseFileCandidate } from './files/file-candidate.ts'
import { InlineFileReference } from './files/file-link.tsx'

/** A link in a message or a note. It leads to a place in the text, to one in Orvane, or out of the application. */
export function MessageLink({
  href,
  title,
  children,
  'data-local': local,
  ...props
}: ComponentProps<typeof MarkdownLink> & { 'data-local'?: string }) {
  const file = local !== undefined && isPlainText(children) ? fileOfAddress(local) : undefined
  if (file) return <InlineFileReference file={file}>{children}</InlineFileReference>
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

/** Agents link to files as to pages: `[the cart](src/cart.ts#L12)`. */
const fileOfAddress = (href: string) => parseFileCandidate(fileUrlToPath(href) ?? percentDecode(href) ?? '')

const isPlainText = (children: ReactNode): boolean => [children].flat().every(isText)

/** Nobody has given the link a text: it only says where it leads. */
function isReference(children: ReactNode): boolean {
  const parts: unknown[] = [children].flat()
  if (!parts.every(isText)) return false
  const text = parts.join('')
  return findAppLinksInText(text).some(({ start, end }) => start === 0 && end === text.length)
}
