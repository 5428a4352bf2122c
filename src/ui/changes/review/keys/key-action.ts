/**
 * Decides from one key press and the state of the view which action follows, and changes nothing
 * itself. Undefined means that the key has no meaning here. The checks for modifiers and fields
 * come first, so the cases after them only have to tell Shift from no Shift.
 */
export type VerticalDirection = 'up' | 'down'

export type KeyAction =
  /** Clears what is picked or selected. */
  | { kind: 'comment' | 'clear' }
  | { kind: 'move' | 'extend'; direction: VerticalDirection }
  | { kind: 'column'; column: 'left' | 'right' }

export interface KeyContext {
  isEditable: boolean
  canComment: boolean
  hasPick: boolean
  hasSelection: boolean
  /** The focus is on the code itself, not on something in it. */
  inCode: boolean
  canNavigate: boolean
  isSplit: boolean
  hasDraft: boolean
}

type Key = Pick<KeyboardEvent, 'key' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey'>

/** What a key does in code that is reviewed. */
export function keyAction(event: Key, context: KeyContext): KeyAction | undefined {
  const { key, metaKey, ctrlKey, altKey, shiftKey } = event
  const { isEditable, canComment, hasPick, hasSelection, inCode, canNavigate, isSplit, hasDraft } = context
  if (metaKey || ctrlKey || altKey || isEditable) return undefined
  const hasAny = hasPick || hasSelection
  switch (key) {
    case 'Escape':
      // While a comment is open, Escape clears nothing, so the pick stays.
      return !shiftKey && hasAny && !hasDraft && inCode ? { kind: 'clear' } : undefined
    case 'ArrowUp':
    case 'ArrowDown': {
      const direction = key === 'ArrowUp' ? 'up' : 'down'
      const isFree = canNavigate && inCode
      if (!shiftKey) return isFree ? { kind: 'move', direction } : undefined
      // An existing pick grows even when the focus is outside the code, as long as comments are
      // allowed. Without a pick, Shift needs the same as a plain arrow.
      return (hasPick ? canComment : isFree) ? { kind: 'extend', direction } : undefined
    }
    case 'ArrowLeft':
    case 'ArrowRight':
      if (shiftKey || !isSplit || !hasPick || !inCode) return undefined
      return { kind: 'column', column: key === 'ArrowLeft' ? 'left' : 'right' }
    case 'c':
      return !shiftKey && canComment && (hasAny || hasDraft) ? { kind: 'comment' } : undefined
    default:
      return undefined
  }
}
