/*
 * Sorts an address into a task share, a deep link, a refresh request or nothing to act on, tried
 * in that order. A task import is settled first: one that can't be parsed is ignored and not tried
 * as a deep link.
 */
import { appLinkScheme, parseAppUrl } from '#common/links/link-route.ts'
import { parseDeepLink, type ParsedDeepLink } from '#common/links/parse-deep-link.ts'
import { formatTaskShareUrl, parseTaskShareUrl } from '#common/sharing/share-link.ts'

export type AppUrlKind =
  | { kind: 'task-share'; url: string }
  | ({ kind: 'deep-link' } & ParsedDeepLink)
  | { kind: 'refresh'; marker: 'providers' | 'account' }
  | { kind: 'ignore' }

export function classifyAppUrl(text: string, schemes: readonly string[] = []): AppUrlKind {
  const url = parseAppUrl(text, schemes)
  if (url?.host.toLowerCase() === 'task' && url.pathname === '/import') {
    try {
      // Rebuilt with the application's own scheme, whichever of `schemes` the address came with.
      const reference = parseTaskShareUrl(`${appLinkScheme}://task/import${url.search}${url.hash}`)
      return { kind: 'task-share', url: formatTaskShareUrl(reference) }
    } catch {
      return { kind: 'ignore' }
    }
  }
  const link = parseDeepLink(text, schemes)
  if (link) return { kind: 'deep-link', ...link }
  const marker = URL.parse(text)?.searchParams.get('refresh')
  return marker === 'providers' || marker === 'account' ? { kind: 'refresh', marker } : { kind: 'ignore' }
}
