import type { ReactElement } from 'react'
import { classifyLink } from '#common/providers/addresses/classify-link.ts'
import { useProvidersQuery } from '../data/providers-query.ts'
import { PreviewHoverCard } from './preview-hover-card.tsx'

/** Texts are full of links. Only where one could lead to an item it is worth a closer look. */
const mayLeadToItem = (href: string) =>
  /^https?:.*\/(?:issues?|pulls?|pull-?requests?|merge_requests|work_items|edit|browse|c)\/./i.test(href)

/** Previews what a link in a text leads to, where that is an issue or a pull request of a known host. */
export const ItemLinkCard = ({ href, children }: { href: string | undefined; children: ReactElement }) =>
  href && mayLeadToItem(href) ? <KnownItemCard href={href}>{children}</KnownItemCard> : children

function KnownItemCard({ href, children }: { href: string; children: ReactElement }) {
  const { data: providers = [] } = useProvidersQuery()
  const { kind, provider, identifier } = classifyLink({ url: href }, providers)
  // Nobody is asked to connect a host because of a link that somebody wrote.
  if (kind === 'url' || !providers.some(({ id, connected }) => connected && id === provider)) return children
  return <PreviewHoverCard link={{ url: href, kind, providerId: provider, identifier }}>{children}</PreviewHoverCard>
}
