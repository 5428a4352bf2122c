const movingKeys = new Set(['Tab', 'ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight', 'Home', 'End', 'F6'])

let isMoving = false

if (typeof document !== 'undefined') {
  const watch = ({ key }: KeyboardEvent) => {
    if (!movingKeys.has(key)) return
    isMoving = true
    setTimeout(() => (isMoving = false))
  }
  document.addEventListener('keydown', watch, true)
}

/**
 * Whether a person moves the focus with a key right now. It also moves when a dialog opens or a menu closes; a tooltip
 * that shows then is only in the way.
 */
export const isFocusMovedByKey = () => isMoving
