export interface FocusWhenMountedOptions {
  /** On how many animation frames to try. */
  frames?: number
  /** Selects the text of a field as well. */
  select?: boolean
  /** Tries at once, too. */
  immediate?: boolean
}

/** Focuses an element as soon as it is there and takes the focus. Answers the function that gives it up. */
export function focusWhenMounted(
  getElement: () => HTMLElement | null | undefined,
  { frames = 1, select = false, immediate = false }: FocusWhenMountedOptions = {},
): () => void {
  let frame: number | undefined
  const attempt = (): boolean => {
    const element = getElement()
    element?.focus()
    if (!element || document.activeElement !== element) return false
    if (select && (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement)) element.select()
    return true
  }
  const tryOnFrames = (left: number) => {
    if (left === 0) return
    frame = requestAnimationFrame(() => attempt() || tryOnFrames(left - 1))
  }
  if (!immediate || !attempt()) tryOnFrames(frames)
  return () => {
    if (frame !== undefined) cancelAnimationFrame(frame)
  }
}
