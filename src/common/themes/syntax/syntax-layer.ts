import { isRecord } from '#common/json/read.ts'
import { parseColorLiteral } from '../colors/color-values.ts'
import { isSyntaxSlot } from './slots.ts'

export interface SyntaxStyle {
  color?: string
  italic?: boolean
  /** 1 to 1000; regular text has 400. */
  weight?: number
}

/** Styles by slot. What a slot leaves out comes from the shorter names of its chain, then from the layer below. */
export type SyntaxLayer = ReadonlyMap<string, SyntaxStyle>

export type SyntaxTokenProblem = 'unknown-slot' | 'invalid-color' | 'invalid-font'

/** Reads a theme's `syntax.tokens`: colours, or records with `color`, `font_style` and `font_weight`. */
export function readSyntaxTokens(
  tokens: Readonly<Record<string, unknown>>,
  onProblem: (slot: string, problem: SyntaxTokenProblem) => void = () => {},
): SyntaxLayer {
  const layer = new Map<string, SyntaxStyle>()
  for (const [slot, value] of Object.entries(tokens)) {
    if (!isSyntaxSlot(slot)) {
      onProblem(slot, 'unknown-slot')
      continue
    }
    const given = typeof value === 'string' ? { color: value } : isRecord(value) ? value : {}
    const style: SyntaxStyle = {}
    if (given.color !== undefined) {
      if (typeof given.color === 'string' && parseColorLiteral(given.color)) style.color = given.color.trim()
      else onProblem(slot, 'invalid-color')
    }
    if (given.font_style !== undefined) {
      if (given.font_style === 'italic' || given.font_style === 'normal') style.italic = given.font_style === 'italic'
      else onProblem(slot, 'invalid-font')
    }
    if (given.font_weight !== undefined) {
      if (isFontWeight(given.font_weight)) style.weight = given.font_weight
      else onProblem(slot, 'invalid-font')
    }
    if (Object.keys(style).length > 0) layer.set(slot, style)
  }
  return layer
}

const isFontWeight = (value: unknown): value is number => typeof value === 'number' && value >= 1 && value <= 1000
