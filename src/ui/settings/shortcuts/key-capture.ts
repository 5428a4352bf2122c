import { getHostHotkeys } from '#ui/components/primitives/hotkeys/host-commands.ts'

export interface CapturedKey {
  key: string
  code: string
  ctrlKey: boolean
  metaKey: boolean
  altKey: boolean
  shiftKey: boolean
  repeat: boolean
}

/** What the desktop sends of a key that it would have taken for itself. */
interface HostKey {
  key: string
  code: string
  control: boolean
  meta: boolean
  alt: boolean
  shift: boolean
  isAutoRepeat: boolean
}

/** Hands every key press of the window to `handler` alone, until what it answers is called. */
export function captureShortcutKeys(handler: (press: CapturedKey) => void): () => void {
  const onKeyDown = (event: KeyboardEvent) => {
    // Keys that compose a character belong to the input method.
    if (event.isComposing) return
    event.preventDefault()
    event.stopImmediatePropagation()
    const { key, code, ctrlKey, metaKey, altKey, shiftKey, repeat } = event
    handler({ key, code, ctrlKey, metaKey, altKey, shiftKey, repeat })
  }
  window.addEventListener('keydown', onKeyDown, { capture: true })

  const host = getHostHotkeys()
  const stopHearing = host.onCaptured?.((press) => {
    const { key, code, control, meta, alt, shift, isAutoRepeat } = press as HostKey
    handler({ key, code, ctrlKey: control, metaKey: meta, altKey: alt, shiftKey: shift, repeat: isAutoRepeat })
  })
  host.setCapturing?.(true)

  return () => {
    stopHearing?.()
    host.setCapturing?.(false)
    window.removeEventListener('keydown', onKeyDown, { capture: true })
  }
}
