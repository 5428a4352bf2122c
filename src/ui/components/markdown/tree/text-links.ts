import type { Root } from 'mdast'
import { entityLink } from '#common/links/entity-link.ts'
import { findAppLinksInText } from '#ui/foundation/links/links-in-text.ts'
import { splitTexts } from './split-texts.ts'
import type { WorkBudget } from './work-budget.ts'

export interface TextLink {
  start: number
  /** The first character after the link. */
  end: number
  /** Where it leads. */
  address: string
}

type FindLinks = (text: string) => readonly TextLink[]

/** Whole addresses. The parser links most of them itself, but not those of hosts like `my_host` or `[::1]`. */
const findWebAddresses: FindLinks = (text) => {
  if (!text.includes('://')) return []
  return [...text.matchAll(/(?<!\w)https?:\/\/[^\s<>"'`]+/gi)].flatMap(({ 0: address, index }) => {
    const url = address.replace(/(?<![.,;:!?*_~)\]}])[.,;:!?*_~)\]}]+$/, '')
    return URL.canParse(url) ? [{ start: index, end: index + url.length, address: url }] : []
  })
}

/** References to tasks, sessions and notes, as addresses or as agents write their ids. */
const findAppLinks: FindLinks = (text) =>
  text.includes(':')
    ? findAppLinksInText(text).map(({ kind, id, scheme, start, end }) => ({
        start,
        end,
        address: scheme === null ? entityLink(kind, id) : text.slice(start, end),
      }))
    : []

/** A server on this machine, as programs announce it: `localhost:3000/path`. */
const findLocalServers: FindLinks = (text) => {
  if (!text.includes(':')) return []
  return [...text.matchAll(/(?<![\w./:@-])(?:localhost|127\.0\.0\.1):\d{2,5}(?!\d)(?:\/[\w./?=&%#-]*[\w/=-])?/gi)].map(
    ({ 0: address, index }) => ({ start: index, end: index + address.length, address }),
  )
}

export function findTextLinks(text: string): TextLink[] {
  const addresses = findWebAddresses(text)
  const isFree = ({ start, end }: TextLink) => !addresses.some((other) => start < other.end && other.start < end)
  return [...addresses, ...findAppLinks(text).filter(isFree), ...findLocalServers(text)].toSorted(
    (a, b) => a.start - b.start,
  )
}

/** Marks the links that nobody wrote as such: a refused one goes back to plain text. */
export const autolinkMarker = 'dataAutolink'

const linkTypes = new Set(['link', 'linkReference'])

export function autolinkText(tree: Root, budget?: WorkBudget): void {
  const find = (text: string) =>
    findTextLinks(text).map(({ start, end, address: url }) => ({
      start,
      end,
      createNode: (value: string) => ({
        type: 'link' as const,
        url,
        children: [{ type: 'text' as const, value }],
        data: { hProperties: { [autolinkMarker]: true } },
      }),
    }))
  splitTexts(tree, { skipped: linkTypes, find }, budget)
}
