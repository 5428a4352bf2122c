import type { GrammarState, HighlighterCore, ThemedToken, ThemeRegistration } from 'shiki/core'
import { syntaxSlots, syntaxSlotScopes } from '#common/themes/syntax/slots.ts'

/** A piece of a line and the slot that styles it. */
export interface CodeToken {
  text: string
  slot: string
}
export type CodeLine = readonly CodeToken[]

/** Longer lines stay plain: the grammars need far more than a frame for them. */
const maxLineLength = 2_000
/** Code that is longer as a whole stays plain, too. */
const maxCodeLength = 100_000

/** Answers slots instead of colours: what comes back for a token is the "colour" of the rule that styled it. */
const slotTheme: ThemeRegistration = {
  name: 'orvane-slots',
  fg: 'foreground',
  bg: 'background',
  settings: syntaxSlots
    .filter((slot) => syntaxSlotScopes[slot].length > 0)
    .map((slot) => ({ scope: [...syntaxSlotScopes[slot]], settings: { foreground: slot } })),
}

export interface CodeHighlighter {
  /** Code that only grew since the last call costs no more than what was added. */
  highlight(code: string): CodeLine[]
}

let starting: Promise<HighlighterCore> | undefined
let started: HighlighterCore | undefined

async function startHighlighter(): Promise<HighlighterCore> {
  try {
    const [{ createHighlighterCore }, { createJavaScriptRegexEngine }] = await Promise.all([
      import('shiki/core'),
      import('shiki/engine/javascript'),
    ])
    started = await createHighlighterCore({
      themes: [slotTheme],
      langs: [],
      engine: createJavaScriptRegexEngine({ forgiving: true }),
    })
    return started
  } catch (err) {
    // The next code that is shown tries again.
    starting = undefined
    throw err
  }
}

/** Loads the grammar of a language, given by its name or a file ending (`typescript`, `ts`). False when there is none. */
export async function loadLanguage(language: string): Promise<boolean> {
  const { bundledLanguages } = await import('shiki/langs')
  const grammar = Object.entries(bundledLanguages).find(([name]) => name === language.toLowerCase())?.[1]
  if (!grammar) return false
  starting ??= startHighlighter()
  await (await starting).loadLanguage(grammar)
  return true
}

/** Nothing until the language is loaded. */
export function createCodeHighlighter(language: string): CodeHighlighter | undefined {
  const shiki = started
  const lang = language.toLowerCase()
  if (!shiki?.getLoadedLanguages().includes(lang)) return undefined

  // Whole lines that will not change any more, and what the grammar knew behind them.
  let finishedCode = ''
  let finishedLines: CodeLine[] = []
  let grammarState: GrammarState | undefined

  const tokenize = (code: string) =>
    shiki.codeToTokensBase(code, {
      lang,
      theme: slotTheme.name!,
      tokenizeMaxLineLength: maxLineLength,
      // Shiki would give up on a line after 500 ms, which the first one can take because it also compiles the grammar. Its
      // wrong colours, and the wrong state behind it, would be kept for good. The limits of length bound the work instead.
      tokenizeTimeLimit: 0,
      ...(grammarState && { grammarState }),
    })

  return {
    highlight(written) {
      if (written.length > maxCodeLength) return toPlainLines(written)
      const code = written.replaceAll('\r\n', '\n')
      if (!code.startsWith(finishedCode)) {
        finishedCode = ''
        finishedLines = []
        grammarState = undefined
      }
      const lastBreak = code.lastIndexOf('\n')
      if (lastBreak >= finishedCode.length) {
        const tokens = tokenize(code.slice(finishedCode.length, lastBreak))
        finishedLines = [...finishedLines, ...tokens.map(toCodeLine)]
        grammarState = shiki.getLastGrammarState(tokens)
        finishedCode = code.slice(0, lastBreak + 1)
      }
      return [...finishedLines, ...tokenize(code.slice(finishedCode.length)).map(toCodeLine)]
    },
  }
}

const toCodeLine = (tokens: readonly ThemedToken[]): CodeLine =>
  tokens.map(({ content, color }) => ({ text: content, slot: color ?? 'foreground' }))

export const toPlainLines = (code: string): CodeLine[] =>
  code.split(/\r?\n/).map((text) => [{ text, slot: 'foreground' }])
