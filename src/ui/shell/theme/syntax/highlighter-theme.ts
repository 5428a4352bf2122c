/*
 * Builds the theme object that the highlighter takes, with names of style variables where colours
 * would stand. Of the syntax table only slants and weights are used; its colours must reach the
 * page as variables under the same prefix. The names are made by the same helper that other code
 * uses for declaring them, which keeps both sides in step.
 */
import { syntaxSlots, syntaxVariablePrefix, toVariableName } from '#common/themes/syntax/slots.ts'
import { regularWeight, type SyntaxTable } from '#common/themes/syntax/syntax-table.ts'

interface VariableStyle {
  /** The name of a style variable, without the theme's prefix. */
  color: string
  font_style?: 'italic'
  font_weight?: number
}

/**
 * How code is drawn: every colour is a style variable, so another theme recolours what is highlighted already. Only
 * slants and weights stand here.
 */
export interface HighlighterTheme {
  name: string
  /**
   * The same for every table, light ones included, as the actual colours come from the variables.
   */
  appearance: 'dark'
  cssVariables: { prefix: string }
  style: {
    syntax: Readonly<Record<string, VariableStyle>>
    players: readonly { cursor: string }[]
  } & Readonly<Record<(typeof editorColors)[number][0], string>>
}

/**
 * The first of each pair is the highlighter's key, the second a variable name without prefix. The
 * keys also form the type of the style, which needs the literal types kept here.
 */
const editorColors = [
  ['editor.foreground', 'foreground'],
  ['editor.background', 'background'],
  ['element.selected', 'editor-selection'],
  ['search.match_background', 'editor-match'],
  ['editor.document_highlight.bracket_background', 'editor-bracket'],
  ['editor.active_line.background', 'editor-active-line'],
  ['error', 'editor-error'],
  ['warning', 'editor-warning'],
  ['info', 'editor-info'],
  ['hint', 'editor-hint'],
] as const

export function buildHighlighterTheme(name: string, table: SyntaxTable): HighlighterTheme {
  // An upright slot of regular weight gets a colour name and nothing else. An italic 'comment'
  // becomes color 'comment' with font_style 'italic', and a 'title' of weight 700 gets font_weight
  // 700.
  const slots = syntaxSlots.map((slot): [string, VariableStyle] => {
    const { italic, weight } = table[slot]
    return [
      slot,
      {
        color: toVariableName(slot),
        ...(italic && { font_style: 'italic' }),
        ...(weight !== regularWeight && { font_weight: weight }),
      },
    ]
  })
  // The cast restores the exact keys, which building an object from entries loses. The background
  // has an entry of its own beside the slots.
  return {
    name,
    appearance: 'dark',
    cssVariables: { prefix: syntaxVariablePrefix },
    style: {
      ...(Object.fromEntries(editorColors) as Record<(typeof editorColors)[number][0], string>),
      syntax: { background: { color: 'background' }, ...Object.fromEntries(slots) },
      players: [{ cursor: 'editor-cursor' }],
    },
  }
}
