const closeDelayMs = 140

interface PeekOptions {
  setPeeking: (isOpen: boolean) => void
  /** Whether a menu or popover that was opened from the panel is still open. */
  layerOpen?: () => boolean
}

/** Opens a panel while the pointer rests on it, and closes it a moment after pointer and focus have left. */
export function createPeekController({ setPeeking, layerOpen }: PeekOptions) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let hovered: Element | undefined
  let isSuppressed = false
  let hasFocus = false
  let isHeld = false

  const cancelClose = () => clearTimeout(timer)
  function scheduleClose() {
    if (hasFocus || isHeld) return
    cancelClose()
    timer = setTimeout(() => (layerOpen?.() ? scheduleClose() : setPeeking(false)), closeDelayMs)
  }
  function end() {
    cancelClose()
    hasFocus = false
    isHeld = false
    setPeeking(false)
  }

  return {
    enter(element: Element, pointerType: string, allow: boolean) {
      if (pointerType === 'touch') return
      hovered = element
      if (!allow || isSuppressed) return
      cancelClose()
      setPeeking(true)
    },
    leave(element: Element, pointerType: string) {
      if (pointerType === 'touch') return
      if (hovered === element) hovered = undefined
      isSuppressed = false
      scheduleClose()
    },
    focusIn() {
      hasFocus = true
      cancelClose()
    },
    focusOut(isStillInside: boolean) {
      if (isStillInside) return
      hasFocus = false
      if (!hovered) scheduleClose()
    },
    hold() {
      isHeld = true
      cancelClose()
    },
    release(isStillInside: boolean) {
      isHeld = false
      if (isStillInside) return
      hovered = undefined
      scheduleClose()
    },
    end,
    /** An element that has left the document never tells that the pointer has left it. */
    suppressUntilLeave() {
      if (hovered?.isConnected) isSuppressed = true
      end()
    },
    dispose: cancelClose,
  }
}
