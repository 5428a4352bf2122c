import { parseWebUrl } from '#common/providers/addresses/hosts.ts'
import { parseItemLink, providerIdForUrl } from '#common/providers/addresses/link-keys.ts'
import type { LaunchLink } from '#common/tasks/launch.ts'

/** The addresses in a text that may hold several, and what in it is none. */
export function readTypedLinks(text: string): { urls: string[]; invalid: string[] } {
  const pieces = text.split(/\s+/).filter(Boolean)
  const isAddress = (piece: string) => parseWebUrl(piece) !== undefined
  return { urls: [...new Set(pieces.filter(isAddress))], invalid: pieces.filter((piece) => !isAddress(piece)) }
}

/** What an address tells of the item that it leads to. Self-hosted providers can't be told from it. */
export function launchLinkOf(url: string, fallback: 'issue' | 'pr' | 'url'): LaunchLink {
  const { kind, identifier } = parseItemLink(url) ?? {}
  return {
    url,
    kind: kind === 'issue' || kind === 'pr' ? kind : fallback,
    providerId: providerIdForUrl(url) ?? null,
    identifier: identifier ?? null,
  }
}
