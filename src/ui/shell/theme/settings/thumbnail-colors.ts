/*
 * Works out the few colours needed to draw a small picture of a theme, and turns them into style
 * variables. The theme's own variables are laid over the built-in palette of its base, and each
 * colour is then looked up by token, with a fallback where none is found. Code colours come from a
 * composed syntax table instead. Gallery cards take the same colours under their own prefix.
 */
import { findTokenColor, formatHexColor, toTokenMap } from '#common/themes/colors/color-values.ts'
import { layOver } from '#common/themes/colors/contrast.ts'
import { builtInPalettes } from '#common/themes/colors/palettes.ts'
import type { SyntaxSlot } from '#common/themes/syntax/slots.ts'
import type { SyntaxLayer } from '#common/themes/syntax/syntax-layer.ts'
import { composeSyntaxTable } from '#common/themes/syntax/syntax-table.ts'
import type { PreviewTheme } from './tile-states.ts'

/**
 * Stands in for any token that cannot be resolved, so that a drawing never lacks a colour.
 */
const neutral = '#808080'
/**
 * The order matters: a slot's position becomes the number in its variable, so 'keyword' ends up as
 * code-0 and 'comment' as code-4.
 */
const thumbnailSlots: readonly SyntaxSlot[] = ['keyword', 'function', 'string', 'type', 'comment']

/** `baseSyntax` is the highlight theme that the theme names, once that is loaded. */
export function themeThumbnailColors({ base, polarity, resolved }: PreviewTheme, baseSyntax?: SyntaxLayer) {
  // The later spread wins, so a theme needs to state only what differs from its base.
  const tokens = toTokenMap({ ...builtInPalettes[base], ...resolved.vars })
  const find = (token: string) => findTokenColor(tokens, `var(--${token})`)
  const color = (token: string, fallback = neutral) => {
    const found = find(token)
    return found ? formatHexColor(found) : fallback
  }
  const canvas = color('surface-canvas')
  // Surfaces fall back on each other before grey: raised takes the canvas, and sunken further down
  // takes raised. They have to be computed in this order.
  const raised = color('surface-raised', canvas)
  // Kept as parsed colours, not as text, because the selection may be translucent and is blended
  // over the canvas below. If either is missing, the selection turns neutral.
  const [selection, ground] = [find('selected-bg'), find('surface-canvas')]
  const syntax = resolved.syntax && new Map(Object.entries(resolved.syntax))
  const table = composeSyntaxTable({ polarity, syntax, baseSyntax })
  return {
    canvas,
    raised,
    text: color('content'),
    muted: color('content-muted'),
    selected: selection && ground ? formatHexColor({ rgb: layOver(selection, ground.rgb), alpha: 1 }) : neutral,
    fill: color('brand-fill'),
    plate: raised,
    code: thumbnailSlots.map((slot) => table[slot].color),
    ink: color('ink'),
    edge: color('edge'),
    sunken: color('surface-sunken', raised),
    brand: color('brand'),
    onFill: color('content-on-brand'),
  }
}

/**
 * With the prefix '--g-', the colour 'canvas' becomes '--g-canvas' and the first code colour
 * '--g-code-0'.
 */
export const toColorVariables = (prefix: string, colors: Record<string, string>, code: readonly string[]) =>
  Object.fromEntries([
    ...Object.entries(colors).map(([name, color]) => [`${prefix}${name}`, color] as const),
    ...code.map((color, index) => [`${prefix}code-${index}`, color] as const),
  ])

/** A card of the gallery is drawn in the colours of its theme. */
export function galleryCardVariables(theme: PreviewTheme): Record<string, string> {
  // The plate is dropped because it equals raised, and onFill is renamed to suit a style variable.
  // Without a base syntax passed in, the code colours rest on the theme's own syntax and the
  // table's defaults.
  const { code, onFill, plate: _plate, ...colors } = themeThumbnailColors(theme)
  return toColorVariables('--g-', { ...colors, 'on-fill': onFill }, code)
}
