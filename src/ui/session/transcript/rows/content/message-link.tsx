/*
 * Decides what a link in markdown becomes, from the most specific case to the most general: an
 * issue number, a file, an entity with a chip, an ordinary link, or just its text. The first match
 * wins, so the order of the checks matters. Ordinary links mark their content through
 * `InsideLinkContext`, which keeps inline code there from becoming a link within a link.
 */
import type { ComponentProps, ReactNode } from 'react'
import { isText } from '#common/json/checks.ts'
import { parseEntityLink } from '#common/links/entity-link.ts'
import { parseAppUrl } from '#common/links/link-route.ts'
import { MarkdownLink } from '#ui/components/markdown/markdown-elements.tsx'
import { safeLink } from '#ui/foundation/links/external-address.ts'
import { findAppLinksInText } from '#ui/foundation/links/links-in-text.ts'
import { ItemLinkCard } from '#ui/session/previews/item-link-card.tsx'
import { AddressName } from './address-name.tsx'
import chips from './app-links.module.css'
import { OrvaneLinkChip } from './orvane-link-chip.tsx'
import { parseLinkedFile } from './files/file-candidate.ts'
import { InlineFileReference } from './files/file-link.tsx'
import { InsideLinkContext } from './inside-link.ts'
import { IssueNumberReference } from './task-links.tsx'

/**
 * A link in a message or a note. It leads to a place in the text, to something in Orvane, or to another application.
 */
export function MessageLink({
  href,
  title,
  children,
  'data-local': local,
  'data-reference-number': number,
  ...props
}: ComponentProps<typeof MarkdownLink> & { 'data-local'?: string }) {
  // A number is resolved before the address is looked at, so `href` plays no part in such a
  // reference.
  if (number !== undefined) return <IssueNumberReference number={number}>{children}</IssueNumberReference>
  // When the local address names no file, the checks go on with `href`.
  const file = local !== undefined ? parseLinkedFile(local) : undefined
  if (file) return <InlineFileReference file={file}>{children}</InlineFileReference>
  if (href && parseEntityLink(href)) {
    return (
      <OrvaneLinkChip url={href} title={title} hasOwnText={!isReference(children)}>
        {children}
      </OrvaneLinkChip>
    )
  }
  // An address that passes none of these checks loses its link, and only its text stays in the
  // message.
  if (!href?.startsWith('#') && !safeLink(href) && !parseAppUrl(href ?? '')) return children
  const draw = (text: ReactNode, className?: string) => (
    <MarkdownLink {...props} title={title} href={href} className={className}>
      <InsideLinkContext value={true}>{text}</InsideLinkContext>
    </MarkdownLink>
  )
  const isAddress = href !== undefined && plainTextOf(children) === href
  return (
    <ItemLinkCard
      href={href}
      {...(isAddress && {
        drawChip: (item) => draw(<AddressName address={href}>{item}</AddressName>, chips.chip),
      })}
    >
      {draw(children)}
    </ItemLinkCard>
  )
}

/** The text of the children; undefined when they contain anything else. */
function plainTextOf(children: ReactNode): string | undefined {
  // Makes a list of a single child as well as of several, so that text split by the parser is
  // joined again.
  const parts: unknown[] = [children].flat()
  return parts.every(isText) ? parts.join('') : undefined
}

/** Whether a link has no text of its own, but only shows its address. */
function isReference(children: ReactNode): boolean {
  const text = plainTextOf(children)
  // The found link must cover the whole text. In `see` followed by an address it starts at 4, so
  // the link counts as having its own text.
  return text !== undefined && findAppLinksInText(text).some(({ start, end }) => start === 0 && end === text.length)
}
