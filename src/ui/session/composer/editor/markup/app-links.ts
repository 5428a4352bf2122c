import type { TextRange } from './text-range.ts'

export type AppLinkKind = 'task' | 'session' | 'note'

/** A link to something of the application's own: `orvane://task/ID`. */
export interface AppLink extends TextRange {
  kind: AppLinkKind
  id: string
  address: string
}

const appLink = /\borvane:\/\/(task|session|note)\/([\w-]+)\/?(\?[^\s<>"')\]]*[^\s<>"')\].,;:!?])?(?![\w/-])/gi
/** They ask for something new, and name nothing that is there. */
const reservedIds = new Set(['new', 'import'])

export function findAppLinks(text: string): AppLink[] {
  return [...text.matchAll(appLink)].flatMap(({ index, 0: address, 1: kind, 2: id }) =>
    reservedIds.has(id!.toLowerCase())
      ? []
      : [
          {
            kind: kind!.toLowerCase() as AppLinkKind,
            id: id!.toLowerCase(),
            address,
            from: index,
            to: index + address.length,
          },
        ],
  )
}

/** A pasted text that is nothing but such a link, as it is written here; a place inside the note stays with it. */
export function readPastedAppLink(pasted: string): string | null {
  const text = pasted.trim()
  const [link] = findAppLinks(text)
  if (!link || link.from !== 0 || link.to !== text.length) return null
  const anchor = new URL(link.address).search
  return `orvane://${link.kind}/${link.id}${link.kind === 'note' ? anchor : ''}`
}

export const appObjectKey = (kind: AppLinkKind, id: string): string => `${kind}:${id}`
