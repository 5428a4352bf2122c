import { findAppLinks, type AppLinkKind } from '#common/prompts/app-links.ts'

/** A pasted text that is nothing but such a link, as it is written here; a place inside the note stays with it. */
export function readPastedAppLink(pasted: string): string | null {
  const text = pasted.trim()
  const [link] = findAppLinks(text)
  if (!link || link.from !== 0 || link.to !== text.length) return null
  const anchor = new URL(link.address).search
  return `orvane://${link.kind}/${link.id}${link.kind === 'note' ? anchor : ''}`
}

export const appObjectKey = (kind: AppLinkKind, id: string): string => `${kind}:${id}`
