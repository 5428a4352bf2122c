/*
 * Turns a key press into the text form of a combination and decides whether a command may have it.
 * The text is parsed and compared as a chord with the lists and rules of the platform. A refusal
 * comes back as a short reason, which a separate step turns into a translated message.
 */
import { HotkeyCatalog } from '#contract/hotkeys/catalog.ts'
import { isSameChord, parseCombo } from '#contract/hotkeys/combos.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { appliesOnPlatform } from '#ui/components/primitives/hotkeys/bindings.ts'
import type { CapturedKey } from './key-capture.ts'

/**
 * A press with one of these as its key gives null, including 'Dead' and 'Unidentified', which name
 * no character.
 */
const modifierKeys = new Set(['Control', 'Meta', 'Alt', 'AltGraph', 'Shift', 'CapsLock', 'Fn', 'Dead', 'Unidentified'])

/**
 * On a US keyboard, by the place of the key: with Shift or Option, the typed character says little, and one that isn't
 * Latin also runs what that place stands for.
 */
const codeKeys: Readonly<Record<string, string>> = {
  Space: ' ',
  Comma: ',',
  Period: '.',
  Slash: '/',
  Semicolon: ';',
  Quote: "'",
  BracketLeft: '[',
  BracketRight: ']',
  Backslash: '\\',
  Backquote: '`',
  Minus: '-',
  Equal: '=',
}

/**
 * 'KeyK' gives 'K' and 'Digit1' gives '1'. Other codes go through the table, and one that isn't
 * there, such as 'Numpad1', gives undefined.
 */
const keyOfCode = (code: string): string | undefined => /^(?:Key|Digit)(.)$/.exec(code)?.[1] ?? codeKeys[code]

/** The pressed keys as the catalogue writes them; null while only modifiers are held. */
export function toComboText(press: CapturedKey, isMac: boolean): string | null {
  const { key, code, ctrlKey, metaKey, altKey, shiftKey } = press
  if (modifierKeys.has(key)) return null
  // Latin letters and digits are taken as typed; other printable ASCII only without Shift and Alt.
  // So '!' typed with Shift on 'Digit1' becomes 'Shift+1', while names such as 'Enter' stay as
  // they are.
  const isTyped = /^[a-z0-9]$/i.test(key) || (/^[ -~]$/.test(key) && !shiftKey && !altKey)
  const name = key.length === 1 && !isTyped ? (keyOfCode(code) ?? key) : key
  // 'Mod' stands for Cmd on a Mac and Ctrl elsewhere: Ctrl, Shift and k give 'Mod+Shift+K' on
  // Windows, but 'Ctrl+Shift+K' on a Mac.
  return [
    (isMac ? metaKey : ctrlKey) && 'Mod',
    isMac && ctrlKey && 'Ctrl',
    altKey && 'Alt',
    shiftKey && 'Shift',
    name.length === 1 ? name.toUpperCase() : name,
  ]
    .filter((part) => part !== false)
    .join('+')
}

export type ReservedReason = 'needs-modifier' | 'focus' | 'send' | 'text-editing' | 'system'

const textEditing = ['Mod+A', 'Mod+C', 'Mod+V', 'Mod+X', 'Mod+Z', 'Mod+Shift+Z', 'Mod+Backspace']
const textEditingOff = ['Mod+Y', 'Mod+ArrowLeft', 'Mod+ArrowRight']
const textEditingMac = ['Alt+ArrowLeft', 'Alt+ArrowRight', 'Alt+Backspace', 'Mod+ArrowLeft', 'Mod+ArrowRight']
/**
 * The space key is written as the space character itself, so the blank at the end of 'Alt+ '
 * matters.
 */
const systemKeys = ['Alt+F4', 'Alt+Tab', 'Alt+ ', 'Mod+Alt+Delete']
const systemKeysMac = ['Mod+Tab', 'Mod+ ', 'Mod+Q', 'Mod+H', 'Mod+M']

/** Why a combination can't be given to a command; null when it can. */
export function findReservedReason(text: string, isMac: boolean): ReservedReason | null {
  const combo = parseCombo(text)
  const isOneOf = (texts: readonly string[]) => texts.some((each) => isSameChord(parseCombo(each), combo, isMac))
  // The first match gives the reason, so the order counts: off a Mac, 'Alt+Tab' is 'system' here
  // and would be 'focus' one step later.
  if (isOneOf(isMac ? systemKeysMac : systemKeys)) return 'system'
  if (combo.key === 'tab' && !combo.mod && !combo.ctrl) return 'focus'
  // 'Enter', 'Shift+Enter' and 'Mod+Enter' stop here; 'Mod+Shift+Enter' and those with Alt go on
  // to the next checks.
  if (combo.key === 'enter' && !combo.alt && !(combo.mod && combo.shift)) return 'send'
  if (isOneOf(textEditing) || isOneOf(isMac ? textEditingMac : textEditingOff)) return 'text-editing'
  // Shift alone isn't enough, so 'Shift+K' is refused, while function keys such as F5 may stand
  // alone.
  if (!combo.mod && !combo.ctrl && !combo.alt && !/^f\d+$/.test(combo.key)) return 'needs-modifier'
  return ownedByApplication(text, isMac) ? 'system' : null
}

/** Commands whose keys nobody can change, and those that the settings don't list. */
const ownedByApplication = (text: string, isMac: boolean) =>
  HotkeyCatalog.some(
    (definition) =>
      (definition.fixed || definition.unlisted) &&
      definition.combo !== '' &&
      appliesOnPlatform(definition, isMac) &&
      isSameChord(parseCombo(definition.combo), parseCombo(text), isMac),
  )

export function reservedComboMessage(t: Translator, reason: ReservedReason, combo: string, isMac: boolean): string {
  switch (reason) {
    case 'needs-modifier': {
      const [mod, alt] = isMac ? ['Cmd', 'Option'] : ['Ctrl', 'Alt']
      return t('settings.shortcuts.reserved.needsModifier', { combo, mod: mod!, alt: alt! })
    }
    case 'focus':
      return t('settings.shortcuts.reserved.focus', { combo })
    case 'send':
      return t('settings.shortcuts.reserved.send', { combo })
    case 'text-editing':
      return t('settings.shortcuts.reserved.textEditing', { combo })
    case 'system':
      return t('settings.shortcuts.reserved.system', { combo })
  }
}
