import type { BuiltInThemeId } from '../colors/palettes.ts'
import { readSyntaxTokens, type SyntaxStyle } from '../syntax/syntax-layer.ts'
import type { Rename, RenameTable, ThemeDefinition } from './theme-family.ts'
import { readColorTokens, readTerminalColors, type TerminalColors } from './theme-sections.ts'

export type Polarity = 'dark' | 'light'

/** A theme of the themes folder as pages get it: plain data, with nothing in it that is no colour. */
export interface ListedTheme {
  id: string
  name: string
  /** The built-in theme that it starts from. */
  base: BuiltInThemeId
  polarity: Polarity
  /** The theme's own palette tokens; the others come from `base`. */
  vars: Record<string, string>
  terminal?: TerminalColors
  /** The theme's own styles of code, by slot. */
  syntax?: Record<string, SyntaxStyle>
  /** The highlight theme under them. */
  syntaxBase?: string
}

const renamedColorTokens: RenameTable = {}

export const polarityOf = (base: BuiltInThemeId): Polarity => (base === 'light' ? 'light' : 'dark')

export function listTheme(theme: ThemeDefinition): { theme: ListedTheme; moves: Rename[]; messages: string[] } {
  const moves: Rename[] = []
  const messages: string[] = []
  const vars = readColorTokens(theme.colors ?? {}, renamedColorTokens, moves, messages)
  const terminal = readTerminalColors(theme.terminal, messages)
  const syntax = readSyntaxTokens(theme.syntax?.tokens ?? {}, (slot, problem) =>
    messages.push(`syntax.tokens.${slot} was ignored: ${problem.replace('-', ' ')}`),
  )
  return {
    theme: {
      id: theme.id,
      name: theme.name,
      base: theme.extends,
      polarity: polarityOf(theme.extends),
      vars,
      ...(terminal && { terminal }),
      ...(syntax.size > 0 && { syntax: Object.fromEntries(syntax) }),
      ...(theme.syntax?.base !== undefined && { syntaxBase: theme.syntax.base }),
    },
    moves,
    messages,
  }
}
