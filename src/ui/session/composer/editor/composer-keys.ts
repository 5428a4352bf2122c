import { insertNewlineKeepIndent } from '@codemirror/commands'
import { runScopeHandlers, type EditorView } from '@codemirror/view'
import { matchesCombo } from '#ui/components/primitives/hotkeys/key-combo.ts'

/** The actions that a composer has for keys. Keys without an action are left to the editor and the page. */
export interface ComposerKeys {
  /** Gets each key first; answers true when it has handled it. */
  onFirstChance?: (event: KeyboardEvent) => boolean
  /** The keys of the list of suggestions, while that is open. */
  popup?: ((event: KeyboardEvent) => boolean) | null
  onShiftTab?: () => void
  onInterruptAndSend?: () => void
  onSendAfterTurn?: () => void
  onSend?: () => void
  /** Whether an attachment can't be sent yet. */
  isPreparing?: () => boolean
  /** Called when dictated text was removed from the composer. */
  onTextReplaced?: () => void
  /** Called when the whole text was removed, as by sending it. */
  onEmptied?: () => void
  combos: ComposerCombos
}

export interface ComposerCombos {
  send: 'Enter' | 'Mod+Enter'
  interruptAndSend: string | null
  sendAfterTurn: string | null
  /** Arrow-key commands of the page around the composer, which the editor must not handle. */
  page: readonly string[]
}

/** Handles a key in the composer. Answers true when it did, so that the editor and the page ignore the key. */
export function onComposerKeyDown(event: KeyboardEvent, view: EditorView, keys: ComposerKeys): boolean {
  // Keys belong to the input method while it composes, also the one that ends the composition.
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
