import { editorLinkSchemes } from './file-link-url.ts'

export interface LinkMatch {
  text: string
  /** The position in the line. */
  index: number
  /** The address reaches the end of the line, so it may be cut off. */
  partial?: true
}

export interface TextSpan {
  start: number
  end: number
}

const schemes = ['https?', 'file', ...editorLinkSchemes].join('|')
const webAddress = new RegExp(String.raw`(?<![\w+.-])(?:(?:${schemes})://|mailto:)[^\s<>"'\`|\\^{}]+`, 'gi')
const unfinishedAddress = /(?<![\w+.-])https?:(?:\/\/?)?$/i

/** Removes punctuation and closing brackets that belong to the sentence around an address. */
function withoutTrail(address: string): string {
  const text = address.replace(/[.,;:!?*_~]+$/, '')
  const isClosedTooOften = (open: string, close: string) =>
    text.endsWith(close) && text.split(close).length > text.split(open).length
  return isClosedTooOften('(', ')') || isClosedTooOften('[', ']') ? withoutTrail(text.slice(0, -1)) : text
}

const overlap = (one: TextSpan, other: TextSpan) => one.start < other.end && other.start < one.end

/** Finds the addresses in a line, and adds the links that `findMore` finds. */
export function findTerminalLinks(
  line: string,
  findMore?: (line: string) => readonly TextSpan[],
  includesPartial = false,
): LinkMatch[] {
  const addresses = [...line.matchAll(webAddress)].flatMap(({ 0: address, index }): LinkMatch[] => {
    const text = withoutTrail(address)
    return URL.canParse(text) ? [{ text, index }] : []
  })
  if (!findMore) return addresses
  const taken = addresses.map(({ text, index }) => ({ start: index, end: index + text.length }))
  const isFree = (span: TextSpan) => !taken.some((other) => overlap(span, other))
  const more: LinkMatch[] = findMore(line)
    .filter(isFree)
    .map(({ start, end }) => ({ text: line.slice(start, end), index: start }))
  const unfinished = includesPartial ? unfinishedAddress.exec(line) : null
  if (unfinished) {
    const { 0: text, index } = unfinished
    const isNew = !more.some((link) => link.index === index)
    if (isNew && isFree({ start: index, end: line.length })) more.push({ text, index, partial: true })
  }
  return [...addresses, ...more].toSorted((a, b) => a.index - b.index)
}
