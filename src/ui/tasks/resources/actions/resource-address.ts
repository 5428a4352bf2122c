/*
 * Turns a resource into labelled pieces of text. A link to a page, a worktree and a folder give a
 * single `address` piece; other links go to `itemAddressParts`, which collects number, repo and
 * provider in that order, as far as each is known.
 */
import { parseItemLink } from '#common/providers/addresses/link-keys.ts'
import { isProviderId, providerNames } from '#common/providers/provider-ids.ts'
import type { LinkResource, TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { shortReference } from '#ui/work/rows/resource-label.ts'

export interface AddressPart {
  part: 'address' | 'number' | 'repo' | 'provider'
  text: string
}

/** Says in short where a resource is; null for what needs no address, and for an item that nothing is known of. */
export function resourceAddressParts(resource: TaskResourceRecord): AddressPart[] | null {
  switch (resource.kind) {
    case 'link':
      return resource.linkKind === 'url' ? [{ part: 'address', text: resource.url }] : itemAddressParts(resource)
    case 'worktree':
    case 'folder':
      // An empty path counts as none, just like null.
      return resource.path ? [{ part: 'address', text: resource.path }] : null
    case 'file':
    case 'note':
      return null
  }
}

function itemAddressParts({ url, identifier, provider }: LinkResource): AddressPart[] | null {
  const isKnown = isProviderId(provider)
  // The link is parsed by the rules of its provider, so without a known one there is no repo
  // either. A GitHub link ending in `cart/pull/12` with identifier `12` gives `#12`, `cart` and
  // `GitHub`.
  const repo = isKnown ? parseItemLink(url, provider)?.repo : undefined
  const parts: AddressPart[] = []
  if (identifier) parts.push({ part: 'number', text: shortReference(identifier) })
  if (repo) parts.push({ part: 'repo', text: repo })
  if (isKnown) parts.push({ part: 'provider', text: providerNames[provider] })
  return parts.length > 0 ? parts : null
}
