import { findAppLinks, type AppLinkKind } from '#common/prompts/app-links.ts'

/** The scheme of every build's links, so that a link in a note or a share opens wherever Orvane is installed. */
const appLinkScheme = 'orvane'

export const entityLink = (kind: AppLinkKind, id: string): string =>
  `${appLinkScheme}://${kind}/${encodeURIComponent(id)}`

export const looksLikeLink = (text: string): boolean => /^[a-z][a-z\d+.-]*:\/\//i.test(text)

/** The task, session or note that a text names, when the text is one link and nothing else. */
export function parseEntityLink(text: string): { kind: AppLinkKind; id: string } | null {
  const address = text.trim().replace(/#.*$/, '')
  const [link] = findAppLinks(address)
  return link?.address === address ? { kind: link.kind, id: link.id } : null
}
