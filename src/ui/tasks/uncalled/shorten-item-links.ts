import type { LinkItem } from '#ui/work/uncalled/link-items.ts'

/** Up to white space, but for what closes a sentence or a bracket around the address. */
const webAddress = /https?:\/\/\S*[^\s.,;:!?)\]}>"'’”]/g

const plainAddress = (address: string): string => {
  const url = URL.parse(address)
  return url ? `${url.host.toLowerCase()}${url.pathname.replace(/\/+$/, '')}` : address
}

/** Writes `#12` for the address of a task's pull request or issue, and for the pages that belong to it. */
export function shortenItemLinks(text: string, items: readonly Pick<LinkItem, 'identifier' | 'url'>[]): string {
  const references = items
    .filter(({ identifier }) => identifier !== '')
    .map(({ identifier, url }) => ({
      base: plainAddress(url),
      reference: /^\d+$/.test(identifier) ? `#${identifier}` : identifier,
    }))
  if (references.length === 0) return text
  return text.replace(webAddress, (address) => {
    const plain = plainAddress(address)
    const found = references.find(({ base }) => plain === base || plain.startsWith(`${base}/`))
    return found?.reference ?? address
  })
}
