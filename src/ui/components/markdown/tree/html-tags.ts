/** What stands between a tag's name and its end. A `>` inside quotes doesn't end the tag. */
const attributes = String.raw`(?:\s(?:"[^"]*"|'[^']*'|[^"'>])*)?`

export const openingAnchor = new RegExp(`^<a(${attributes})>$`, 'i')
export const closingAnchor = /^<\/a\s*>$/i

/**
 * An image tag, or the opening tag of an anchor. An unfinished one matches too, but for its `>`: the search goes on
 * behind it, as to read up to the end of the text from each `<a` would keep the page for a minute.
 */
export const createTagScanner = () => new RegExp(`<(img|a)(${attributes})(>?)`, 'gi')

const entities: Readonly<Record<string, string>> = { amp: '&', quot: '"', apos: "'", '#39': "'", lt: '<', gt: '>' }

/** The value of one attribute; nothing when it is missing or blank. */
export function readAttribute(text: string, name: string): string | undefined {
  for (const [, key, quoted, apostrophed, bare] of text.matchAll(
    /([^\s"'=<>/]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'=<>`]+)))?/g,
  )) {
    if (key?.toLowerCase() !== name) continue
    const value = quoted ?? apostrophed ?? bare ?? ''
    return value.trim().replace(/&(amp|quot|apos|#39|lt|gt);/g, (_, entity: string) => entities[entity]!) || undefined
  }
  return undefined
}
