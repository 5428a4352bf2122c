/*
 * Finds the app links in a text, full ones as well as bare references, and returns them as one
 * list in the order of the text. Bare matches that overlap a full link are dropped, so an id
 * inside an address is not reported twice.
 */
import { appLinkScheme } from '#common/links/link-route.ts'
import { findAppLinks, type AppLinkKind } from '#common/prompts/app-links.ts'

export interface AppLinkInText {
  kind: AppLinkKind
  id: string
  /** Null for a bare reference. */
  scheme: string | null
  /**
   * For a bare reference `end` is exclusive: `note:` with its 36-character id, found at 0, ends at
   * 41.
   */
  start: number
  end: number
}

/** As the agents' tools write ids: `task:UUID`. */
const bareReference = /(?<![\w:/-])(task|session|note):([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})(?![\w-])/gi

export function findAppLinksInText(text: string): AppLinkInText[] {
  const full = findAppLinks(text).map(({ kind, id, from, to }) => ({
    kind,
    id,
    scheme: appLinkScheme,
    start: from,
    end: to,
  }))
  const bare = [...text.matchAll(bareReference)]
    .map(({ 0: whole, 1: kind, 2: id, index }) => ({
      kind: kind!.toLowerCase() as AppLinkKind,
      id: id!.toLowerCase(),
      scheme: null,
      start: index,
      end: index + whole.length,
    }))
    .filter(({ start, end }) => !full.some((link) => start < link.end && link.start < end))
  return [...full, ...bare].toSorted((a, b) => a.start - b.start)
}
