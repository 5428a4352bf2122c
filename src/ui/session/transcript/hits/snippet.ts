/** One UTF-16 unit of a snippet, or the icon that replaces a shell's prompt. */
export type SnippetPiece =
  | {
      kind: 'char'
      /** The UTF-16 unit. */
      ch: string
      code: boolean
      match: boolean
    }
  | { kind: 'prompt' }

type CharPiece = Extract<SnippetPiece, { kind: 'char' }>

/** The kinds of UTF-16 units in a snippet. */
const [plain, markup, code] = [0, 1, 2]

/** The language after a fence's opening marker. */
const fenceInfo = /^[^\s`]*(?:\n|$)/

/** Marks the code in a snippet, as far as its backticks show it. `marks` has an element for each UTF-16 unit. */
export function markCodeSpans(text: string, marks: Uint8Array): void {
  const runs = [...text.matchAll(/`+/g)].map(({ index, 0: run }) => ({ start: index, end: index + run.length }))
  const lengthOf = (run: (typeof runs)[number]) => run.end - run.start
  for (let place = 0; place < runs.length; place++) {
    const opening = runs[place]!
    marks.fill(markup, opening.start, opening.end)
    const closingPlace = runs.findIndex((run, other) => other > place && lengthOf(run) === lengthOf(opening))
    const closing = runs[closingPlace]
    if (!closing) continue
    marks.fill(code, opening.end, closing.start)
    marks.fill(markup, closing.start, closing.end)
    if (lengthOf(opening) >= 3) {
      const [info = ''] = fenceInfo.exec(text.slice(opening.end, closing.start)) ?? []
      marks.fill(markup, opening.end, opening.end + info.length)
    }
    place = closingPlace
  }
}

/** The characters with which the search index marks a match. */
const [matchStart, matchEnd] = ['\u0001', '\u0002']
const shellPrompt = /^[ \t]*\$ (?=\S)/gm

/** Prepares a snippet for display: without markdown, on one line, and cut to a readable length. */
export function parseSnippet(snippet: string): SnippetPiece[] {
  const units: { ch: string; match: boolean }[] = []
  let isMatch = false
  for (const ch of snippet.split('')) {
    if (ch === matchStart) isMatch = true
    else if (ch === matchEnd) isMatch = false
    else units.push({ ch, match: isMatch })
  }
  const text = units.map(({ ch }) => ch).join('')
  const marks = new Uint8Array(text.length).fill(plain)
  markCodeSpans(text, marks)
  const prompts = new Map(
    [...text.matchAll(shellPrompt)].map(({ index, 0: prompt }) => [index, index + prompt.length] as const),
  )

  const pieces: SnippetPiece[] = []
  for (let place = 0; place < units.length; place++) {
    const promptEnd = prompts.get(place)
    if (promptEnd !== undefined) {
      pieces.push({ kind: 'prompt' })
      place = promptEnd - 1
    } else if (marks[place] !== markup) pieces.push({ kind: 'char', ...units[place]!, code: marks[place] === code })
  }
  return windowAroundFirstMatch(tidySnippetPieces(pieces))
}

const isChar = (piece: SnippetPiece | undefined): piece is CharPiece => piece?.kind === 'char'
const isSpace = (piece: SnippetPiece | undefined): piece is CharPiece => isChar(piece) && /\s/.test(piece.ch)
const isCode = (piece: SnippetPiece | undefined) => isChar(piece) && piece.code

/** Replaces each run of whitespace by one space, and removes it at both ends. */
export function tidySnippetPieces(pieces: readonly SnippetPiece[]): SnippetPiece[] {
  const inner = pieces.filter(
    (piece, place) => !(isSpace(piece) && piece.code && (!isCode(pieces[place - 1]) || !isCode(pieces[place + 1]))),
  )
  const tidy: SnippetPiece[] = []
  for (const piece of inner) {
    const last = tidy.at(-1)
    if (!isSpace(piece)) tidy.push(piece)
    else if (isSpace(last)) {
      tidy[tidy.length - 1] = { ...last, code: last.code && piece.code, match: last.match && piece.match }
    } else if (last && last.kind !== 'prompt') tidy.push({ ...piece, ch: ' ' })
  }
  while (tidy.length > 0 && (tidy.at(-1)!.kind === 'prompt' || isSpace(tidy.at(-1)))) tidy.pop()
  return tidy
}

/** The length at which snippets are cut. */
const maxPieces = 180
const piecesBefore = 60
const piecesAfter = 110
/** How far a cut may move to begin at a word. */
const maxWordLength = 24

const ellipsis: CharPiece = { kind: 'char', ch: '…', code: false, match: false }
const isLowSurrogate = (piece: SnippetPiece | undefined) => isChar(piece) && /[\uDC00-\uDFFF]/.test(piece.ch)

export function windowAroundFirstMatch(pieces: readonly SnippetPiece[]): SnippetPiece[] {
  const match = pieces.findIndex((piece) => isChar(piece) && piece.match)
  if (match === -1 || pieces.length <= maxPieces) return [...pieces]
  let start = Math.max(0, match - piecesBefore)
  let end = Math.min(pieces.length, match + piecesAfter)
  if (start > 0 && !isSpace(pieces[start - 1])) {
    const space = pieces.slice(start, Math.min(match, start + maxWordLength)).findIndex(isSpace)
    if (space !== -1) start += space + 1
  }
  while (start < match && isLowSurrogate(pieces[start])) start++
  if (isLowSurrogate(pieces[end])) end++
  return [...(start > 0 ? [ellipsis] : []), ...pieces.slice(start, end), ...(end < pieces.length ? [ellipsis] : [])]
}
