/*
 * Reads the highlighter's bundled themes into our own syntax slots, and can write such a look out
 * as style declarations. A theme is imported by name on first use, converted rule by rule and
 * parsed into a layer that others can build on. Finished layers and running loads are kept in two
 * maps shared by the module, so that each name is converted once however many callers ask.
 * Listeners are told after a load, when its layer can already be had from the cache.
 */
import type { ThemeRegistration } from 'shiki'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import {
  listSlotChain,
  syntaxSlots,
  syntaxSlotScopes,
  syntaxVariablePrefix,
  toVariableName,
} from '#common/themes/syntax/slots.ts'
import { readSyntaxTokens, type SyntaxLayer } from '#common/themes/syntax/syntax-layer.ts'

/** The look of one of the highlighter's named themes, in the words of our slots. */
export interface HighlightStyle {
  background?: string
  foreground?: string
  syntax: Readonly<Record<string, SlotLook>>
  /** The terminal colours by name, in the usual order: `black` to `white`, then `bright_black` and so on. */
  ansi: Readonly<Record<string, string>>
}

/**
 * The field names are those that the syntax reader takes, so a look can be handed on as it is.
 */
interface SlotLook {
  color?: string
  font_style?: 'italic' | 'normal'
  font_weight?: number
}

const ansiNames = ['black', 'red', 'green', 'yellow', 'blue', 'magenta', 'cyan', 'white']

/** Each slot takes the theme's rule for the first of its scopes that has one. */
export function toHighlightStyle(theme: ThemeRegistration): HighlightStyle {
  // Looks by single selector, filled from all rules before any slot is resolved.
  const looks = new Map<string, SlotLook>()
  let globalLook: SlotLook = {}
  for (const { scope, settings } of theme.tokenColors ?? theme.settings ?? []) {
    const look = readLook(settings)
    // A rule without a scope applies to the whole theme. It names no selector, so the loop below
    // does nothing for it.
    if (scope === undefined) globalLook = { ...globalLook, ...look }
    // A scope may be a list, a text with commas, or both: 'comment, string.quoted' gives two
    // selectors.
    for (const selector of [scope ?? []].flat().flatMap((text) => text.split(','))) {
      // Later rules win field by field, so a colour from one rule and a slant from another are
      // both kept.
      looks.set(selector.trim(), { ...looks.get(selector.trim()), ...look })
    }
  }
  const colors = theme.colors ?? {}
  const foreground = colors['editor.foreground'] ?? theme.fg ?? globalLook.color
  const background = colors['editor.background'] ?? theme.bg
  const syntax = syntaxSlots.flatMap((slot): [string, SlotLook][] => {
    // Only the last part of a nested scope is looked up, so 'source.json string' is searched as
    // 'string'. Each scope is followed by its more general names before the next scope has its
    // turn.
    const names = syntaxSlotScopes[slot].flatMap((scope) => listSlotChain(scope.split(' ').at(-1)!))
    const look = names.map((name) => looks.get(name)).find((found) => found !== undefined)
    return look ? [[slot, look]] : []
  })
  const ansi = [...ansiNames, ...ansiNames.map((name) => `bright_${name}`)].flatMap((name): [string, string][] => {
    // 'black' becomes 'terminal.ansiBlack' and 'bright_black' becomes 'terminal.ansiBrightBlack'.
    const key = `terminal.ansi${name.replaceAll(/(?:^|_)([a-z])/g, (_, letter: string) => letter.toUpperCase())}`
    return colors[key] ? [[name, colors[key]]] : []
  })
  return {
    ...(background && { background }),
    ...(foreground && { foreground }),
    syntax: { ...(foreground && { foreground: { color: foreground } }), ...Object.fromEntries(syntax) },
    ansi: Object.fromEntries(ansi),
  }
}

/**
 * A missing font style leaves the field out, so that merging keeps an earlier slant. One that is
 * given without 'italic' sets 'normal': 'bold' gives a normal slant with weight 700.
 */
const readLook = ({ foreground, fontStyle }: { foreground?: string; fontStyle?: string }): SlotLook => ({
  ...(foreground && { color: foreground }),
  ...(fontStyle !== undefined && { font_style: fontStyle.includes('italic') ? 'italic' : 'normal' }),
  ...(fontStyle?.includes('bold') && { font_weight: 700 }),
})

/** Style-sheet text that colours highlighted code in a highlight theme's own colours. @uncalled */
export function highlightStyleDeclarations(
  theme: { style?: HighlightStyle },
  { cssVariablePrefix = syntaxVariablePrefix, fontStyle = false } = {},
): string {
  const { style } = theme
  if (!style) return ''
  const declare = (name: string, value: string | undefined) => (value ? `${cssVariablePrefix}${name}: ${value};` : '')
  // The theme's own slots come first, then the known ones that it lacks. Names with other
  // characters are filtered out below, as something like 'odd;name' would end the declaration
  // early.
  const slots = new Set([...Object.keys(style.syntax), ...syntaxSlots])
  // Already declared from the style's own foreground, and must not appear twice.
  slots.delete('foreground')
  const declarations = [
    declare('background', style.background?.trim()),
    declare('foreground', style.foreground?.trim()),
    ...[...slots]
      .filter((slot) => /^[a-z0-9_.-]+$/i.test(slot))
      .flatMap((slot) => {
        const chain = listSlotChain(slot).map((name) => style.syntax[name])
        // The nearest name in the chain that has a colour wins, not simply the nearest that has a
        // look. After that come the foreground and finally 'inherit'.
        const color = chain.find((look) => look?.color)?.color ?? style.foreground
        // Unlike the colour, the slant is not taken from more general names: an italic 'comment'
        // leaves 'comment.doc' upright.
        const isItalic = style.syntax[slot]?.font_style === 'italic'
        return [
          declare(toVariableName(slot), color?.trim() || 'inherit'),
          fontStyle ? declare(`${toVariableName(slot)}-font-style`, isItalic ? 'italic' : 'normal') : '',
        ]
      }),
    ...Object.entries(style.ansi).map(([name, color]) => declare(`terminal-ansi-${name.replace('_', '-')}`, color)),
  ]
  return declarations.join('')
}

/**
 * Also holds names that turned out to be unknown, with undefined as their value. That is why the
 * lookup asks whether the key exists.
 */
const loaded = new Map<string, SyntaxLayer | undefined>()
const loading = new Map<string, Promise<SyntaxLayer | undefined>>()
const baseLoaded = new ListenerSet<void>()

/** The code colours of a named highlight theme; nothing when there is none of that name. */
export async function loadBaseSyntax(name: string): Promise<SyntaxLayer | undefined> {
  if (loaded.has(name)) return loaded.get(name)
  // Nothing is awaited between this lookup and the entry below, so calls at the same time share
  // one promise.
  const running = loading.get(name) ?? readBaseSyntax(name)
  loading.set(name, running)
  return running
}

async function readBaseSyntax(name: string): Promise<SyntaxLayer | undefined> {
  try {
    const { bundledThemes } = await import('shiki/themes')
    // Searching the entries finds only the object's own names. Indexing with 'toString' would
    // return an inherited function.
    const load = Object.entries(bundledThemes).find(([id]) => id === name)?.[1]
    const layer = load && readSyntaxTokens(toHighlightStyle((await load()).default).syntax)
    // Stored before the listeners are called, so one that asks for the layer again gets it from
    // the cache.
    loaded.set(name, layer)
    baseLoaded.call()
    return layer
  } finally {
    // Runs after a failure too. Nothing was stored then, so the next call tries again.
    loading.delete(name)
  }
}

/** Called after every completed load, so that themes which wait for their base can be built again. @uncalled */
export const onBaseSyntaxLoaded = baseLoaded.add
