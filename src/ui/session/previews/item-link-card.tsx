import type { ReactElement, ReactNode } from 'react'
import { classifyLink } from '#common/providers/addresses/classify-link.ts'
import { parseItemLink } from '#common/providers/addresses/link-keys.ts'
import { ProviderMark } from '#ui/shell/marks/provider-mark.tsx'
import { shortReference } from '#ui/work/rows/resource-label.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import { PreviewHoverCard } from './preview-hover-card.tsx'

interface ItemLinkCardProps {
  href: string | undefined
  /** Draws the link for a known item instead of `children`. It gets the item's icon and name, such as `shop#42`. */
  drawChip?: (item: ReactNode) => ReactElement
  children: ReactElement
}

/**
 * Whether a link could lead to an issue or pull request. Texts are full of links, and only these need a closer look.
 */
const mayLeadToItem = (href: string) =>
  /^https?:.*\/(?:issues?|pulls?|pull-?requests?|merge_requests|work_items|edit|browse|c)\/./i.test(href)

/** Adds a preview card to a link that leads to an issue or pull request of a known host. */
export const ItemLinkCard = ({ href, ...props }: ItemLinkCardProps) =>
  href && mayLeadToItem(href) ? <KnownItemCard {...props} href={href} /> : props.children

function KnownItemCard({ href, drawChip, children }: ItemLinkCardProps & { href: string }) {
  const { data: providers = [] } = useProvidersQuery()
  const { kind, provider, identifier } = classifyLink({ url: href }, providers)
  // A link that somebody wrote is no reason to ask the person to connect a host, so only connected ones have a card.
  if (kind === 'url' || !provider || !providers.some(({ id, connected }) => connected && id === provider)) {
    return children
  }
  return (
    <PreviewHoverCard link={{ url: href, kind, providerId: provider, identifier }}>
      {drawChip && identifier
        ? drawChip(
            <>
              <ProviderMark providerId={provider} size={12} />
              {parseItemLink(href, provider)?.repo}
              {shortReference(identifier)}
            </>,
          )
        : children}
    </PreviewHoverCard>
  )
}
