export interface NoteHeading {
  /** The index of the heading's line. */
  index: number
  /** The level of the heading; 1 is the highest. */
  level: number
  text: string
}

/** The headings of a note's lines, except what looks like one inside a code block. */
export function noteHeadings(lines: readonly string[]): NoteHeading[] {
  const headings: NoteHeading[] = []
  let fence: string | null = null
  for (const [index, line] of lines.entries()) {
    if (fence !== null) {
      const marker = line.trim()
      const closes = /^(`+|~+)$/.test(marker) && marker[0] === fence[0] && marker.length >= fence.length
      if (closes) fence = null
      continue
    }
    // Backticks after the opening ones make it inline code.
    fence = /^ {0,3}(`{3,}(?!.*`)|~{3,})/.exec(line)?.[1] ?? null
    const [, hashes, text] = /^ {0,3}(#{1,6})[ \t]+(.*)$/.exec(line) ?? []
    if (fence === null && hashes) headings.push({ index, level: hashes.length, text: headingText(text!) })
  }
  return headings
}

const headingText = (text: string) => text.replace(/(^|\s)#+\s*$/, '').trim()

/** The note with another text under one of its headings, or with a new section at its end when it has no such one. */
export function replaceNoteSection(markdown: string, heading: string, body: string): string {
  const [, hashes = '##', title = ''] = /^\s*(?:(#{1,6})(?:\s+|$))?(.*)$/s.exec(heading) ?? []
  const wanted = headingText(title)
  if (wanted === '') throw new Error('A section edit needs a heading.')

  const lineBreak = markdown.includes('\r\n') ? '\r\n' : '\n'
  const endsWithBreak = markdown.endsWith('\n')
  const lines = markdown.split(/\r?\n/)
  if (endsWithBreak) lines.pop()
  const headings = noteHeadings(lines)
  const place = headings.findIndex(({ text }) => text === wanted)
  const content = withoutOwnHeading(body, wanted, headings[place]?.level ?? hashes.length).trimEnd()
  const bodyLines = content === '' ? [] : ['', ...content.split(/\r?\n/)]
  if (place === -1) {
    const before = markdown.trim() === '' ? [] : [...withoutBlankEnd(lines), '']
    return join([...before, `${hashes} ${wanted}`, ...bodyLines])
  }
  const { index, level } = headings[place]!
  const next = headings.slice(place + 1).find((other) => other.level <= level)
  const following = next ? ['', ...lines.slice(next.index)] : []
  return join([...lines.slice(0, index + 1), ...bodyLines, ...following])

  function join(parts: string[]): string {
    return parts.join(lineBreak) + (endsWithBreak ? lineBreak : '')
  }
}

/**
 * The text without its own heading. Agents read a section with its heading, and write it back so; if the heading stood
 * there twice, the next text would be put between the two, and the old one would stay.
 */
function withoutOwnHeading(body: string, title: string, level: number): string {
  const lines = body.split(/\r?\n/)
  const [first] = noteHeadings(lines)
  const isOwn = first?.text === title && first.level <= level && lines.findIndex((line) => line.trim()) === first.index
  if (!isOwn) return body
  const below = lines.slice(first.index + 1).join('\n')
  return below.replace(/^\s*\n/, '')
}

function withoutBlankEnd(lines: string[]): string[] {
  return lines.slice(0, lines.findLastIndex((line) => line.trim() !== '') + 1)
}
