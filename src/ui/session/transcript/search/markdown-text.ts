/**
 * The visible text of markdown, without its markup. It is fast enough for thousands of messages between two keys, which
 * no parser is, and leaves unusual markdown as it is.
 */
export function markdownText(source: string): string {
  if (!anyMark.test(source)) return source
  let text = ''
  let end = 0
  for (const match of source.matchAll(fencedCode)) {
    text += readBlocks(source.slice(end, match.index)) + parted(match.groups!.code!)
    end = match.index + match[0].length
  }
  return text + readBlocks(source.slice(end))
}

const anyMark = /[*_~`[\]<>\\&#|]|^[ \t]*(?:[-+=]|\d+[.)])/m
/** Matches a code fence, also one without an end, as while the agent is still writing. */
const fencedCode =
  /^ {0,3}(?<fence>`{3,}|~{3,})[^`\n]*(?:\n(?<code>[^]*?))??(?:\n {0,3}\k<fence>[`~]*[ \t]*$|$(?![^]))/gm

/** Puts a block apart, so that no match spans two blocks. */
const parted = (text = '') => `\n\n${text}\n\n`

/** Matches lines that show no text: rules, underlines of headings, and the line below a table's head. */
const ruleLine =
  /^[ \t]*(?:\|?[ \t]*:?-{2,}:?[ \t]*(?:\|[ \t]*:?-*:?[ \t]*)*|={2,}|(?:\*[ \t]*){3,}|(?:_[ \t]*){3,})$/gm
const lineStart =
  /^[ \t]*(?:>[ \t]?)*[ \t]*(?:(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)+(?:\[[ xX]\][ \t]+)?)?(?:#{1,6}[ \t]+)?/gm
const tableRow = /^[ \t]*\|.*\|[ \t]*$/gm

function readBlocks(text: string): string {
  if (!anyMark.test(text)) return text
  const lines = text
    .replace(ruleLine, '')
    .replace(tableRow, (row) => row.replace(/(?<!\\)\|/g, '\n\n'))
    .replace(lineStart, '')
  return readInline(lines)
}

/** Matches inline markup. Of several forms that can begin at the same place, the first one counts. */
const inlineMark = new RegExp(
  [
    /\\(?<escaped>[!-/:-@[-`{-~])/,
    /(?<!`)(?<ticks>`+)(?!`)(?<code>(?:(?!\n[ \t]*\n)[^])*?[^`])\k<ticks>(?!`)/,
    /<(?<address>https?:\/\/[^\s<>]+)>/,
    /!?\[(?<label>(?:[^[\]\\]|\\.|\[[^[\]]*\])*)\](?:\((?:[^()\n]|\([^()\n]*\))*\)|\[[^[\]\n]*\])/,
    /(?<!\*)(?<stars>\*{1,3})(?=[^\s*])(?<starred>(?:(?!\n[ \t]*\n)[^])*?[^\s*])\k<stars>(?!\*)/,
    /(?<![\p{L}\p{N}_])(?<lines>_{1,3})(?=[^\s_])(?<underlined>(?:(?!\n[ \t]*\n)[^])*?[^\s_])\k<lines>(?![\p{L}\p{N}_])/u,
    /~~(?=\S)(?<struck>[^~\n]*?\S)~~/,
    /&(?<entity>amp|lt|gt|quot|nbsp);/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'gu',
)
const entities: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', nbsp: ' ' }

const readInline = (text: string): string =>
  text.replace(inlineMark, (...match) => {
    const groups = match.at(-1) as Partial<Record<string, string>>
    const { escaped, code, address, label, entity } = groups
    if (escaped !== undefined) return escaped
    if (code !== undefined) return /^ .*[^ ].* $/s.test(code) ? code.slice(1, -1) : code
    if (address !== undefined) return address
    if (entity !== undefined) return entities[entity]!
    if (label !== undefined) return readInline(label)
    return readInline(groups.starred ?? groups.underlined ?? groups.struck ?? '')
  })
