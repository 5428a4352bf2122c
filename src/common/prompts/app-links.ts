export type AppLinkKind = 'task' | 'session' | 'note'

/** A link to something of the application's own: `orvane://task/ID`. */
export interface AppLink {
  kind: AppLinkKind
  id: string
  address: string
  /** Where the link stands in the text. */
  from: number
  to: number
}

const appLink = /\borvane:\/\/(task|session|note)\/([\w-]+)\/?(\?[^\s<>"')\]]*[^\s<>"')\].,;:!?])?(?![\w/-])/gi
/** Words that stand in the place of an id, and ask for something new. */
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
