import { findAppLinks, type AppLinkKind } from '#common/prompts/app-links.ts'

/** Reads a pasted text that is nothing but an `orvane:` link, and answers the link as it is written in prompts. */
export function readPastedAppLink(pasted: string): string | null {
  const text = pasted.trim()
  const [link] = findAppLinks(text)
  if (!link || link.from !== 0 || link.to !== text.length) return null
  const anchor = new URL(link.address).search
  return `orvane://${link.kind}/${link.id}${link.kind === 'note' ? anchor : ''}`
}

export const appObjectKey = (kind: AppLinkKind, id: string): string => `${kind}:${id}`
