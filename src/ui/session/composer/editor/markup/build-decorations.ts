/*
 * Turns the composer's plain text into CodeMirror decorations: quotes become blocks, paths and
 * links become chips, and commands and code get a style. The text is scanned first, and tokens and
 * links that stand in code are dropped before anything is drawn. The caret's place then decides
 * which quote or code block shows its markdown for editing. `marks` holds what is drawn and
 * `atoms` what the caret steps over; both are gathered by kind and sorted by position at the end.
 * The plain ranges are answered too, so that other editor code needn't scan the text again.
 */
import { Decoration, type DecorationSet } from '@codemirror/view'
import type { Range } from '@codemirror/state'
import { findAppLinks, type AppLinkKind } from '#common/prompts/app-links.ts'
import { appObjectKey } from './app-links.ts'
import { findFenceAt, scanCodeRanges, type CodeRange } from './code-ranges.ts'
import styles from './markup.module.css'
import { joinQuoteLines, quotedText } from './quote-blocks.ts'
import { isInside, linesOf, type TextRange } from './text-range.ts'
import { disambiguatePathLabels, pathOfToken, scanTokenRanges, type TokenRange } from './tokens.ts'
import { AppLinkChipWidget, PathChipWidget, QuoteBlockWidget, type QuoteLabels } from './widgets.ts'

export interface MarkupInputs {
  /** Tokens that were chosen from a list of suggestions: only these are drawn as chips. */
  known: ReadonlySet<string>
  /** The titles of linked tasks, sessions and notes, by `appObjectKey`. */
  titles: ReadonlyMap<string, string>
  linkWords: {
    label: (kind: AppLinkKind, title: string) => string
    /**
     * Stands in for both the title and the accessible label of a link that `titles` has no entry
     * for.
     */
    fallback: (kind: AppLinkKind, shortId: string) => string
  }
  labels: QuoteLabels
  onQuoteClick: ((index: number) => void) | null
}

/**
 * A quote that has text. `index` counts such quotes from 0, and is what the quote's widget gets
 * together with `onQuoteClick`.
 */
export interface QuoteBlock extends TextRange {
  index: number
}

/** The parts of the text that are drawn differently while the caret is in or beside them. */
export interface CaretFacts {
  /** Where the quote begins that holds the caret. */
  caretRunStart: number | null
  /**
   * Where the quote begins that ends on the line above the caret, while the caret's own line is
   * empty.
   */
  caretBelowRun: number | null
  /** Where the code block begins that holds the caret. */
  editingCode: number | null
}

export interface ComposerMarkup extends CaretFacts {
  marks: DecorationSet
  /** The ranges over which the caret steps as a whole. */
  atoms: DecorationSet
  /**
   * Includes the quote that is being edited, although that one is drawn as text.
   */
  quoteBlocks: readonly QuoteBlock[]
  /**
   * Leaves out links in code and links that a drawn quote block covers.
   */
  linkChips: readonly TextRange[]
  /**
   * Includes quotes without text, unlike `quoteBlocks`.
   */
  quoteRuns: readonly TextRange[]
  codeRanges: readonly CodeRange[]
}

const shortIdLength = 8

export function buildComposerDecorations(text: string, caret: number, inputs: MarkupInputs): ComposerMarkup {
  const { known, titles, linkWords, labels, onQuoteClick } = inputs
  const tokens = scanTokenRanges(text, known)
  // Quote lines are excluded, so a backtick in a quote opens no code. Inside an open fence the
  // exclusion doesn't count: a line with `>` belongs to the code there, and the filter below drops
  // its quote token.
  const codeRanges = scanCodeRanges(
    text,
    tokens.filter(({ kind }) => kind === 'quote'),
  )
  const isInCode = ({ from }: TextRange) => isInside(from, codeRanges)
  const shown = tokens.filter((token) => !isInCode(token))
  const links = findAppLinks(text).filter((link) => !isInCode(link))

  const quoteRuns = joinQuoteLines(shown.filter(({ kind }) => kind === 'quote'))
  const facts = findCaretFacts({ quoteRuns, codeRanges }, caret, isEmptyLine(text, caret))
  const marks: Range<Decoration>[] = []
  const atoms: Range<Decoration>[] = []
  // For parts whose drawn range is also the range that the caret steps over. Quote blocks don't
  // use it, because their atom reaches further than their widget.
  const addAtom = (decoration: Decoration, { from, to }: TextRange) => {
    marks.push(decoration.range(from, to))
    atoms.push(decoration.range(from, to))
  }

  const quoteBlocks: QuoteBlock[] = []
  const hidden: TextRange[] = []
  for (const run of quoteRuns) {
    const quoted = quotedText(text, run)
    // Taken before the push, so a quote keeps its number when the caret enters it, and quotes
    // without text use up none.
    const index = quoteBlocks.length
    const isReal = quoted.trim() !== ''
    if (isReal) quoteBlocks.push({ ...run, index })
    // A quote without text would make an empty block, so it stays as muted text, like the quote
    // that holds the caret.
    if (!isReal || run.from === facts.caretRunStart) {
      for (const { from, to } of linesOf(text.slice(run.from, run.to))) {
        marks.push(muted.range(run.from + from, run.from + to))
      }
      continue
    }
    // The block takes in the empty line below it, except while the caret stands there and needs a
    // line to be shown on. In "> a\n\nb" the quote is 0 to 3 and the block reaches to 4; with the
    // caret at 4 it ends at 3.
    const to = run.from === facts.caretBelowRun ? run.to : endWithEmptyLine(text, run.to)
    const widget = new QuoteBlockWidget(quoted, labels, index, onQuoteClick)
    marks.push(Decoration.replace({ widget, block: true }).range(run.from, to))
    // One further than the block, so that the caret also passes the line break after it: in the
    // example above it steps from 0 to 5, right before the "b". The limit keeps a quote at the end
    // of the text within the document.
    atoms.push(hide.range(run.from, Math.min(to + 1, text.length)))
    hidden.push({ from: run.from, to })
  }

  // A quote block replaces its whole text, so chips inside it are left out. In a quote that is
  // being edited they are still drawn.
  const isVisible = ({ from }: TextRange) => !isInside(from, hidden)
  const paths = shown.filter((token) => token.kind === 'path' && isVisible(token))
  const pathOf = ({ from, to }: TokenRange) => pathOfToken(text.slice(from, to))
  // Labels are worked out for all visible paths together, because a file name that occurs twice
  // needs more of its folder to be told apart.
  const pathLabels = disambiguatePathLabels(paths.map(pathOf))
  for (const token of paths) {
    const path = pathOf(token)
    addAtom(Decoration.replace({ widget: new PathChipWidget(path, pathLabels.get(path)!) }), token)
  }
  // A command stays readable text with a style, but the caret still steps over it as a whole.
  for (const token of shown) if (token.kind === 'command' && isVisible(token)) addAtom(command, token)

  const linkChips = links.filter(isVisible)
  for (const { kind, id, address, ...range } of linkChips) {
    const title = titles.get(appObjectKey(kind, id))
    const fallback = linkWords.fallback(kind, id.slice(0, shortIdLength))
    const accessibleLabel = title === undefined ? fallback : linkWords.label(kind, title)
    const widget = new AppLinkChipWidget({ kind, address, title: title ?? fallback, accessibleLabel })
    addAtom(Decoration.replace({ widget }), range)
  }

  for (const code of codeRanges) {
    if (code.kind === 'inline') {
      marks.push(inlineCode.range(code.from, code.to))
      // Inline code has a closing marker in every case, as a run of backticks without a partner
      // yields no range. Unlike fences, its markers stay hidden while the caret is in it.
      for (const marker of [code.open, code.close!]) addAtom(hide, marker)
    } else decorateFence(text, code, code.from === facts.editingCode, { marks, addAtom })
  }

  return {
    ...facts,
    marks: Decoration.set(marks, true),
    atoms: Decoration.set(atoms, true),
    quoteBlocks,
    linkChips,
    quoteRuns,
    codeRanges,
  }
}

const muted = Decoration.mark({ class: styles.muted! })
const command = Decoration.mark({ class: styles.command! })
const inlineCode = Decoration.mark({ class: styles.inlineCode!, attributes: { spellcheck: 'false' } })
/**
 * Draws nothing in place of its range. In `atoms` it merely carries a range, since nothing is
 * drawn from that set.
 */
const hide = Decoration.replace({})

interface DecorationTarget {
  marks: Range<Decoration>[]
  addAtom: (decoration: Decoration, range: TextRange) => void
}

/** Hides the fences of a code block that nobody is editing. */
function decorateFence(text: string, code: CodeRange, isEdited: boolean, { marks, addAtom }: DecorationTarget): void {
  const { open, close } = code
  // The content without the line breaks beside the fences: in "```\na\n```" the fences are 0 to 3
  // and 6 to 9, and the content is 4 to 5. It is null for an unclosed fence and when nothing
  // stands between the fences; the markers then stay visible, as hiding them would leave nothing
  // to see.
  const content = close && close.from > open.to + 1 ? { from: open.to + 1, to: close.from - 1 } : null
  const isCollapsed = !isEdited && content !== null
  const shown = isCollapsed ? content : code
  const lines = [...linesOf(text.slice(shown.from, shown.to))]
  lines.forEach(({ from }, place) => {
    const isFirst = place === 0
    const isLast = place === lines.length - 1
    const names = [styles.codeLine, isFirst && styles.firstCodeLine, isLast && styles.lastCodeLine]
    // A line can be the first and the last at once, and then gets both classes.
    const line = Decoration.line({ class: names.filter(Boolean).join(' '), attributes: { spellcheck: 'false' } })
    // The hidden opener and the first line of the content are one line on screen, which begins with the opener.
    marks.push(line.range(isFirst ? code.from : shown.from + from))
  })
  if (isCollapsed) {
    // Each hidden range includes the line break next to the fence, 0 to 4 and 5 to 9 in the
    // example above, so that no empty line is left behind.
    addAtom(hide, { from: open.from, to: content.from })
    addAtom(hide, { from: content.to, to: close!.to })
  } else {
    for (const marker of [open, close]) {
      // An unclosed fence has no second marker, and CodeMirror refuses a mark over an empty range.
      if (marker && marker.to > marker.from) marks.push(muted.range(marker.from, marker.to))
    }
  }
}

/**
 * Whether an empty line begins at `start`. Both ends of the text count as line ends, so an empty
 * text is an empty line too.
 */
const isEmptyLine = (text: string, start: number) =>
  (start === 0 || text[start - 1] === '\n') && (start === text.length || text[start] === '\n')

/** Extends a quote by the empty line that follows it, unless another quote begins right after that. */
const endWithEmptyLine = (text: string, runEnd: number) =>
  runEnd < text.length && isEmptyLine(text, runEnd + 1) && text[runEnd + 2] !== '>' ? runEnd + 1 : runEnd

/**
 * Works on ranges that were found earlier, so it can be asked again for a new caret as long as the
 * text is the same. A caret right at either end of a quote counts as in it.
 */
export function findCaretFacts(
  { quoteRuns, codeRanges }: Pick<ComposerMarkup, 'quoteRuns' | 'codeRanges'>,
  caret: number,
  isLineEmpty: boolean,
): CaretFacts {
  return {
    caretRunStart: quoteRuns.find(({ from, to }) => from <= caret && caret <= to)?.from ?? null,
    caretBelowRun: (isLineEmpty ? quoteRuns.find(({ to }) => to + 1 === caret)?.from : undefined) ?? null,
    editingCode: findFenceAt(codeRanges, caret)?.from ?? null,
  }
}
