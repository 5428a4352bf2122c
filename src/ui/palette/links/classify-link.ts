import { fileUrlToPath } from '#common/links/file-url.ts'
import { findAppLinks } from '#common/prompts/app-links.ts'
import { issueIdentity } from '#common/providers/addresses/link-keys.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { classifyAppUrl } from '#ui/foundation/links/app-url.ts'
import { recognizePastedLink, type PastedLink } from '#ui/providers/data/pasted-link.ts'

/** What a pasted text leads to. */
export type PaletteLinkTarget =
  | { kind: 'orvane'; url: string; taskOrSession: boolean }
  | { kind: 'provider'; url: string; pasted: PastedLink; provider: ProviderId; identifier: string }
  | { kind: 'path'; path: string; line?: number; column?: number; folder?: true }

export function classifyPaletteLink(
  text: string,
  providers: readonly ProviderSummary[],
  allowsProviderLinks: boolean,
): PaletteLinkTarget | undefined {
  const token = text.trim()
  if (token === '' || /\s/.test(token)) return undefined
  const [link] = findAppLinks(token)
  if (link?.address === token) return { kind: 'orvane', url: token, taskOrSession: link.kind !== 'note' }
  // One that leads nowhere, such as half a link, is a text like any other.
  const isFollowed = ['deep-link', 'task-share'].includes(classifyAppUrl(token).kind)
  if (isFollowed) return { kind: 'orvane', url: token, taskOrSession: false }

  const isItem = /^https?:\/\//i.test(token)
  const pasted = isItem && allowsProviderLinks ? recognizePastedLink(token, providers) : undefined
  if (pasted) {
    const { url, providerId, identifier } = pasted.link
    return { kind: 'provider', url, pasted, provider: providerId as ProviderId, identifier: identifier ?? url }
  }
  // The address of an item is no path, whatever it looks like.
  if (isItem && issueIdentity(token) !== null) return undefined
  return parsePathReference(fileUrlToPath(token) ?? token)
}

/** Absolute, or from the home folder. Line and column may follow, and a slash at the end marks a folder. */
const pathReference = /^(?<path>(?:~|[a-z]:)?[\\/][^:]*?)(?::(?<line>\d+)(?::(?<column>\d+))?)?$/i

function parsePathReference(text: string): PaletteLinkTarget | undefined {
  const groups = pathReference.exec(text)?.groups
  if (!groups?.path || /^[\\/]{2}/.test(groups.path)) return undefined
  const isFolder = /[\\/]$/.test(groups.path)
  return {
    kind: 'path',
    path: isFolder && groups.path.length > 1 ? groups.path.slice(0, -1) : groups.path,
    ...(groups.line && { line: Number(groups.line) }),
    ...(groups.column && { column: Number(groups.column) }),
    ...(isFolder && { folder: true as const }),
  }
}
