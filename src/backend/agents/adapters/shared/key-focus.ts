/**
 * What takes the keys that go into a program, as far as its screen tells. Only the end of the screen counts, where programs draw
 * both their input line and their dialogs: further up, anybody's words may look like either.
 */
export type KeyFocus = 'line' | 'dialog' | 'unknown'

/** Tells who takes the keys. `typed` is text of ours that may stand on the input line. */
export type KeyFocusReader = (screen: readonly string[], typed: string) => KeyFocus

export interface ScreenMarks {
  /** Matches the text in the input box, from the mark that begins the line. */
  line: RegExp
  /**
   * Matches the last words of the screen while anything but the input line takes the keys: mostly, they say how to
   * close that.
   */
  dialog: RegExp
}

/** How many lines may stand below the input box: hints, suggestions and a status line of the person's own. */
const maxLinesBelowBox = 16

/** A reader for programs whose input line lies between two rules, which a dialog replaces. */
export const readBoxedLine =
  ({ line, dialog }: ScreenMarks): KeyFocusReader =>
  (screen) => {
    const lines = screen.map(withoutEdges)
    const box = findBox(lines)
    const hasLine = box !== undefined && box.below.length <= maxLinesBelowBox && (box.isOfBlocks || line.test(box.text))
    if (dialog.test(lastWords(hasLine ? box.below : lines, 3))) return 'dialog'
    return hasLine ? 'line' : 'unknown'
  }

/**
 * The text in the last box of the screen, which is the input box while that is shown. It changes when the program has
 * read a key.
 */
export const readBoxText = (screen: readonly string[]): string | undefined => findBox(screen.map(withoutEdges))?.text

function findBox(lines: readonly string[]): { text: string; below: string[]; isOfBlocks: boolean } | undefined {
  const lower = lines.findLastIndex(isRule)
  const upper = lines.findLastIndex((text, at) => at < lower && isRule(text))
  // A rule within a frame is no edge of the input box.
  if (upper === -1 || lines[upper]!.startsWith('╭') !== lines[lower]!.startsWith('╰')) return undefined
  const text = lines
    .slice(upper + 1, lower)
    .join('\n')
    .trimEnd()
  return { text, below: lines.slice(lower + 1).filter(Boolean), isOfBlocks: lines[upper]!.startsWith('╻') }
}

/** A reader for programs of whose input line nothing is known: it recognises only their questions. */
export const readQuestionAtEnd =
  (question: RegExp): KeyFocusReader =>
  (screen, typed) => {
    const lines = screen.map(withoutEdges).filter((text) => !typed.includes(text.replace(/^[>❯›] /, '')))
    return question.test(lastWords(lines, 8)) ? 'dialog' : 'unknown'
  }

const withoutEdges = (line: string) => line.replace(/^[\s│┃]+|[\s│┃█]+$/g, '')

/** Whether a line is an edge of a box. Copilot also draws its input box of blocks, without a mark before the text. */
const isRule = (text: string) => /^([╭╰┌└]?─{8}|╻▄{8}|╹▀{8})/.test(text)

/** The last lines that aren't empty, joined to one, because a narrow screen wraps them. */
const lastWords = (lines: readonly string[], count: number) =>
  lines
    .filter((text) => text !== '' && !isRule(text))
    .slice(-count)
    .join(' ')
    .replace(/\s+/g, ' ')
