import type { AppLinkKind } from '#common/prompts/app-links.ts'
import { appLinkScheme, parseAppUrl, routeFromLink, type LinkRoute } from './link-route.ts'

export const entityLink = (kind: AppLinkKind, id: string): string =>
  `${appLinkScheme}://${kind}/${encodeURIComponent(id)}`

export const looksLikeLink = (text: string): boolean => /^[a-z][a-z\d+.-]*:\/\//i.test(text)

const kindOfRoute: Partial<Record<LinkRoute['route'], AppLinkKind>> = {
  'task-open': 'task',
  'session-open': 'session',
  'note-open': 'note',
}

/** The task, session or note that a text names, when the text is one link and nothing else. */
export function parseEntityLink(
  text: string,
  schemes: readonly string[] = [],
): { kind: AppLinkKind; id: string; scheme: string } | null {
  const url = parseAppUrl(text, schemes)
  const link = url && routeFromLink(url.host, url.pathname)
  const kind = link && kindOfRoute[link.route]
  return url && kind && link.id ? { kind, id: link.id, scheme: url.protocol.slice(0, -1) } : null
}
