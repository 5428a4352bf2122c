import { insertNewlineKeepIndent } from '@codemirror/commands'
import { runScopeHandlers, type EditorView } from '@codemirror/view'
import { matchesCombo } from '#ui/components/primitives/hotkeys/key-combo.ts'

/** What a composer does with keys. Whatever is missing is left to the next one in line. */
export interface ComposerKeys {
  /** Asked before anything else; true when it took the key. */
  onFirstChance?: (event: KeyboardEvent) => boolean
  /** The list that is open above the text. */
  popup?: ((event: KeyboardEvent) => boolean) | null
  onShiftTab?: () => void
  onInterruptAndSend?: () => void
  onSendAfterTurn?: () => void
  onSend?: () => void
  /** An attachment is not ready to go yet. */
  isPreparing?: () => boolean
  /** What somebody has dictated is gone from the text. */
  onTextReplaced?: () => void
  /** Somebody has taken the whole text out of the composer, as when it is sent. */
  onEmptied?: () => void
  combos: ComposerCombos
}

export interface ComposerCombos {
  send: 'Enter' | 'Mod+Enter'
  interruptAndSend: string | null
  sendAfterTurn: string | null
  /** Commands of the page around the composer, which the arrow keys must reach. */
  page: readonly string[]
}

/** True when the composer took the key: the editor and the page then do nothing more with it. */
export function onComposerKeyDown(event: KeyboardEvent, view: EditorView, keys: ComposerKeys): boolean {
  // The key that ends an input method's composition belongs to that one.
  if (event.isComposing || event.keyCode === 229) return false
  if (/^Arrow(?:Up|Down)$/.test(event.key) && keys.combos.page.some((combo) => matchesCombo(event, combo))) return false

  const hadPopup = Boolean(keys.popup)
  const isTaken = keys.onFirstChance?.(event) || takeInEditor(event, view, keys) || runComposerAction(event, view, keys)
  if (!isTaken) return false
  event.preventDefault()
  // An Escape that closed the list must not close the view around the composer as well.
  if (hadPopup && event.key === 'Escape') event.stopImmediatePropagation()
  else event.stopPropagation()
  return true
}

function takeInEditor(event: KeyboardEvent, view: EditorView, { popup, onTextReplaced }: ComposerKeys): boolean {
  if (popup?.(event)) return true
  if (runScopeHandlers(view, event, 'editor')) return true
  if (isTyping(event) && isAllSelected(view)) onTextReplaced?.()
  return false
}

function runComposerAction(event: KeyboardEvent, view: EditorView, keys: ComposerKeys): boolean {
  const { combos, onShiftTab, onInterruptAndSend, onSendAfterTurn, onSend, isPreparing } = keys
  const { key, shiftKey, altKey, ctrlKey, metaKey } = event
  const matches = (combo: string | null) => combo !== null && matchesCombo(event, combo)
  if (onShiftTab && key === 'Tab' && shiftKey && !altKey && !ctrlKey && !metaKey) onShiftTab()
  else if (onInterruptAndSend && matches(combos.interruptAndSend)) {
    if (!isPreparing?.()) onInterruptAndSend()
  } else if (onSendAfterTurn && matches(combos.sendAfterTurn)) onSendAfterTurn()
  else if (onSend && matches(combos.send)) onSend()
  else return matchesCombo(event, 'Enter') && insertNewlineKeepIndent(view)
  return true
}

const isTyping = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  key.length === 1 && ctrlKey === altKey && !metaKey

export function isAllSelected({ state: { doc, selection } }: EditorView): boolean {
  const { from, to } = selection.main
  return doc.length > 0 && from === 0 && to === doc.length
}
