/*
 * Turns the text of a key combination into keycaps for the screen or into a value for
 * `aria-keyshortcuts`. Both ways parse the text first, then put the modifiers before the key.
 * Which modifier `mod` stands for depends on the platform, which the caller passes in. Nothing is
 * kept between calls.
 */
import { parseCombo, type Combo } from '#contract/hotkeys/combos.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** One key as it is drawn, and as it is read out. */
export interface KeycapPart {
  symbol: string
  label: string
}

interface KeyName {
  /**
   * Read out in either case, and drawn too where no sign applies.
   */
  label: PlainMessageKey
  /** As macOS draws it, or as everybody does. */
  mac?: string
  /**
   * Drawn on each platform, and comes before `mac`.
   */
  symbol?: string
}

/**
 * Looked up by the parsed key, so the names are in lower case. A key that is absent here is drawn
 * as its own text in capitals.
 */
const keyNames: Readonly<Record<string, KeyName>> = {
  ' ': { label: 'primitives.key.space' },
  arrowdown: { label: 'primitives.key.arrowDown', symbol: '↓' },
  arrowleft: { label: 'primitives.key.arrowLeft', symbol: '←' },
  arrowright: { label: 'primitives.key.arrowRight', symbol: '→' },
  arrowup: { label: 'primitives.key.arrowUp', symbol: '↑' },
  backspace: { label: 'primitives.key.backspace', mac: '⌫' },
  delete: { label: 'primitives.key.delete', mac: '⌦' },
  enter: { label: 'primitives.key.enter', mac: '↩' },
  escape: { label: 'primitives.key.escape' },
  pagedown: { label: 'primitives.key.pageDown' },
  pageup: { label: 'primitives.key.pageUp' },
  tab: { label: 'primitives.key.tab', mac: '⇥' },
}

const macModifiers = { command: '⌘', control: '⌃', option: '⌥', shift: '⇧' } as const

/** In the order in which each platform writes them. */
export function comboKeycaps(text: string, { isMac, t }: { isMac: boolean; t: Translator }): KeycapPart[] {
  const combo = parseCombo(text)
  return [...(isMac ? macModifierCaps(combo, t) : modifierCaps(combo, t)), keyCap(combo.key, isMac, t)]
}

/**
 * Here `mod` is Command and apart from Control: `Mod+Ctrl+F` gives ⌃ and ⌘ before the F.
 */
function macModifierCaps({ ctrl, alt, shift, mod }: Combo, t: Translator): KeycapPart[] {
  return [
    ...(ctrl ? [{ symbol: macModifiers.control, label: t('primitives.key.control') }] : []),
    ...(alt ? [{ symbol: macModifiers.option, label: t('primitives.key.option') }] : []),
    ...(shift ? [{ symbol: macModifiers.shift, label: t('primitives.key.shift') }] : []),
    ...(mod ? [{ symbol: macModifiers.command, label: t('primitives.key.command') }] : []),
  ]
}

function modifierCaps({ mod, ctrl, alt, shift }: Combo, t: Translator): KeycapPart[] {
  // Off macOS `mod` and `ctrl` are the same key, so `Mod+Ctrl+F` gets a single Ctrl cap.
  const names: PlainMessageKey[] = [
    ...(mod || ctrl ? (['primitives.key.ctrl'] as const) : []),
    ...(alt ? (['primitives.key.alt'] as const) : []),
    ...(shift ? (['primitives.key.shift'] as const) : []),
  ]
  return names.map((name) => ({ symbol: t(name), label: t(name) }))
}

function keyCap(key: string, isMac: boolean, t: Translator): KeycapPart {
  const name = keyNames[key]
  // A `k` becomes `K`, and an `f3` becomes `F3`.
  if (!name) return { symbol: key.toUpperCase(), label: key.toUpperCase() }
  const label = t(name.label)
  // Backspace is ⌫ on macOS and its translated name elsewhere; Escape has no sign, so its name is
  // drawn on both.
  return { symbol: name.symbol ?? (isMac ? name.mac : undefined) ?? label, label }
}

/** For `aria-keyshortcuts`: `Meta+Shift+K`, with the key names of keyboard events. */
export function ariaKeyShortcuts(text: string, isMac: boolean): string {
  const { mod, ctrl, alt, shift, key } = parseCombo(text)
  // Takes the key from the end of the text as it was written, since the parsed one may differ in
  // case: `Mod+ArrowUp` gives `ArrowUp`. This needs the key to come last and to keep its length
  // when parsed.
  const named = text.slice(text.length - key.length)
  return [
    (isMac ? ctrl : mod || ctrl) && 'Control',
    alt && 'Alt',
    shift && 'Shift',
    isMac && mod && 'Meta',
    named === ' ' ? 'Space' : named,
  ]
    .filter(Boolean)
    .join('+')
}
