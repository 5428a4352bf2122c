import { defaultSyntaxColors } from '#contract/syntax-colours/default-syntax-colors.ts'
import { readSyntaxTokens, type SyntaxLayer, type SyntaxStyle } from './syntax-layer.ts'
import { listSlotChain, syntaxSlots, syntaxVariablePrefix, toVariableName, type SyntaxSlot } from './slots.ts'

/** Every slot with all that it needs to be drawn. */
export type SyntaxTable = Readonly<Record<SyntaxSlot, Required<SyntaxStyle>>>

export const regularWeight = 400

/**
 * The lowest layer comes first. A general name of a higher layer wins over a finer one of a lower layer: who colours
 * `keyword` means all keywords.
 */
export function buildSyntaxTable(layers: readonly SyntaxLayer[]): SyntaxTable {
  const lookUp = <Property extends keyof SyntaxStyle>(slot: string, property: Property) => {
    for (const layer of layers.toReversed()) {
      for (const name of listSlotChain(slot)) {
        const value = layer.get(name)?.[property]
        if (value !== undefined) return value
      }
    }
    return undefined
  }
  const foreground = lookUp('foreground', 'color')
  if (!foreground) throw new Error('A syntax table needs a foreground color')
  return Object.fromEntries(
    syntaxSlots.map((slot) => [
      slot,
      {
        color: lookUp(slot, 'color') ?? foreground,
        italic: lookUp(slot, 'italic') ?? false,
        weight: lookUp(slot, 'weight') ?? regularWeight,
      },
    ]),
  ) as SyntaxTable
}

export const defaultSyntaxLayers: Readonly<Record<'dark' | 'light', SyntaxLayer>> = {
  dark: readSyntaxTokens(defaultSyntaxColors.dark),
  light: readSyntaxTokens(defaultSyntaxColors.light),
}

/**
 * Code in a theme. Its own colours lie over those of the highlight theme that it names, which replace Orvane's but for
 * the plain text.
 */
export function composeSyntaxTable(theme: {
  polarity: 'dark' | 'light'
  syntax?: SyntaxLayer | undefined
  baseSyntax?: SyntaxLayer | undefined
}): SyntaxTable {
  const product = defaultSyntaxLayers[theme.polarity]
  const lowest = theme.baseSyntax ? new Map([['foreground', product.get('foreground')!]]) : product
  return buildSyntaxTable([lowest, theme.baseSyntax, theme.syntax].filter((layer) => layer !== undefined))
}

/** What colours all highlighted code of a page. */
export const toSyntaxVariables = (table: SyntaxTable): Record<string, string> =>
  Object.fromEntries(syntaxSlots.map((slot) => [syntaxVariablePrefix + toVariableName(slot), table[slot].color]))

export const defaultSyntaxVariables = {
  dark: toSyntaxVariables(composeSyntaxTable({ polarity: 'dark' })),
  light: toSyntaxVariables(composeSyntaxTable({ polarity: 'light' })),
} as const
