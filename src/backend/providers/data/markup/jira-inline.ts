import type { PhrasingContent } from 'mdast'
import { parseMarks } from './jira-marks.ts'
import type { ParkedNodes } from './parked-nodes.ts'
import { noBreakSpace } from './serialize.ts'

/**
 * Code within a line. The length is limited because a line of opening braces would otherwise be searched to its end for
 * each of them.
 */
export const monospacePattern = /(?<!\\)\{\{(.{0,500}?)\}\}/gu
export const bracketPattern = /\[([^[\]\n]{1,1000})\]/gu
const imagePattern = /!([^\s!|][^!|\n]{0,500})(?:\|[^!\n]{0,200})?!/gu
const escapePattern = /\\([*_?\-+^~{}[\]|!#])/g
const macroPattern = /\{(?:color|anchor|toc|panel|quote)(?::[^{}\n]{0,200})?\}/gi
const bareAddressPattern = /(?<![\p{L}\p{N}])https?:\/\/[^\s<>"[\]|\u{f0000}-\u{10ffff}]+/giu
const emoticonPattern = /(?<![\p{L}\p{N}])\((\/|x|!|\?|i|y|n|on|off|\*|\+|-)\)/gu

const emoticons: Record<string, string> = {
  '/': '✅',
  x: '❌',
  '!': '⚠️',
  '?': '❓',
  i: 'ℹ️',
  y: '👍',
  n: '👎',
  on: '💡',
  '*': '⭐',
  '+': '➕',
  '-': '➖',
}

/**
 * Parses one line of Jira markup. Headings and table cells have only one line, so a forced break becomes a space there.
 */
export function parseInline(line: string, parked: ParkedNodes, { isOneLine = false } = {}): PhrasingContent[] {
  const parts = line
    .replace(
      monospacePattern,
      (_, code: string) => code && parked.park({ type: 'inlineCode', value: parked.restoreAsText(code) }),
    )
    .split('\\\\')
    .map((part) => part.trim())
  return parts
    .slice(Math.max(0, parts.findIndex(Boolean)), parts.findLastIndex(Boolean) + 1)
    .flatMap((part, at): PhrasingContent[] => {
      if (isOneLine) return part ? [...(at > 0 ? [text(' ')] : []), ...parsePart(part, parked)] : []
      const nodes = part ? parsePart(part, parked) : [text(noBreakSpace)]
      return at > 0 ? [{ type: 'break' }, ...nodes] : nodes
    })
}

const text = (value: string): PhrasingContent => ({ type: 'text', value })

function parsePart(part: string, parked: ParkedNodes, { isLabel = false } = {}): PhrasingContent[] {
  const rest = part
    .replace(escapePattern, (_, character: string) => parked.parkText(character))
    .replace(macroPattern, '')
    .replace(bracketPattern, (source, content: string) => parkBracketSpan(content, parked) ?? source)
    .replace(imagePattern, (source, name: string) => {
      const url = parked.restoreAsText(name)
      return isImageReference(url) ? parked.park({ type: 'image', url, alt: url }) : source
    })
    .replace(bareAddressPattern, (found, at: number, whole: string) => {
      const url = trimAddress(found, whole[at - 1])
      return parked.park(isLabel ? text(url) : { type: 'link', url, children: [text(url)] }) + found.slice(url.length)
    })
    .replace(emoticonPattern, (source, code: string) => parked.parkText(emoticons[code] ?? source))
    .replace(/(?<!\S)---?(?!\S)/g, (dashes) => (dashes === '---' ? '—' : '–'))
  return parseMarks(rest.trim(), parked)
}

/** Parses a link or another span in brackets; undefined when the brackets are only text. */
function parkBracketSpan(content: string, parked: ParkedNodes): string | undefined {
  const [first = '', second] = content.split('|')
  const label = second === undefined ? '' : first.trim()
  const target = parked.restoreAsText(second ?? first).trim()
  if (target.startsWith('~')) {
    const name = /^~accountid:/i.test(target) ? '' : target.slice(1)
    return parked.parkText(`@${parked.restoreAsText(label) || name || 'user'}`)
  }
  if (target.startsWith('^')) return parked.park({ type: 'emphasis', children: [text(target.slice(1))] })
  if (target.startsWith('#')) return label
  const url = normalizeAddress(target)
  if (!url) return undefined
  const children = parsePart(label, parked, { isLabel: true })
  return parked.park({ type: 'link', url, children: children.length > 0 ? children : [text(url)] })
}

/** Checks the address of a link. Only web and mail addresses are accepted, because the text comes from a stranger. */
function normalizeAddress(target: string): string | undefined {
  const address = /^www\./i.test(target) ? `https://${target}` : target
  return /^(https?:\/\/|mailto:)\S/i.test(address) ? address.replaceAll(' ', '%20') : undefined
}

const isImageReference = (name: string) => /^https?:\/\/\S+$|^[^:]+\.(png|jpe?g|gif|svg|webp|bmp)$/i.test(name)

/**
 * Removes from an address what stands behind it in the text: punctuation, the end of a mark, or a closing parenthesis.
 */
function trimAddress(address: string, before: string | undefined): string {
  const mark = before && '*_+^~-'.includes(before) ? before : ''
  let spareParentheses = address.split(')').length - address.split('(').length
  let end = address.length
  for (;;) {
    const last = address[end - 1]!
    if (!(last === ')' ? spareParentheses-- > 0 : `.,;:!?'${mark}`.includes(last))) return address.slice(0, end)
    end--
  }
}
