import { editorLinkSchemes } from './file-link-url.ts'

export interface LinkMatch {
  text: string
  /** Where it begins in the line. */
  index: number
  /** An address that the end of the line has cut off. */
  partial?: true
}

export interface TextSpan {
  start: number
  end: number
}

const schemes = ['https?', 'file', ...editorLinkSchemes].join('|')
const webAddress = new RegExp(String.raw`(?<![\w+.-])(?:(?:${schemes})://|mailto:)[^\s<>"'\`|\\^{}]+`, 'gi')
const unfinishedAddress = /(?<![\w+.-])https?:(?:\/\/?)?$/i

/** What stands behind an address in a sentence, or closes a bracket around it. */
function withoutTrail(address: string): string {
  const text = address.replace(/[.,;:!?*_~]+$/, '')
  const isClosedTooOften = (open: string, close: string) =>
    text.endsWith(close) && text.split(close).length > text.split(open).length
  return isClosedTooOften('(', ')') || isClosedTooOften('[', ']') ? withoutTrail(text.slice(0, -1)) : text
}

const overlap = (one: TextSpan, other: TextSpan) => one.start < other.end && other.start < one.end

/** The addresses in a line, with what else `findMore` finds beside them. */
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
