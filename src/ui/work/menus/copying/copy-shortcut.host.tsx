import { useEffect } from 'react'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { copyTextAtTarget, findAttachedCopyAction } from './copy-targets.ts'

/**
 * Handles the copy shortcut for rows: it copies the row's path, or whatever its menu names, while the row has the
 * focus.
 */
function CopyShortcut() {
  const t = useTranslation()
  useEffect(() => {
    const listeners = new AbortController()
    const copy = (event: ClipboardEvent) => {
      if (event.defaultPrevented) return
      const text = copyTextAtTarget(document.activeElement, document.getSelection(), findAttachedCopyAction)
      if (text === undefined) return
      event.clipboardData?.setData('text/plain', text)
      event.preventDefault()
      announceText(t('toast.copied'))
    }
    document.addEventListener('copy', copy, { signal: listeners.signal })
    return () => listeners.abort()
  }, [t])
  return null
}

export default { windows: ['main'], gates: 'inside', Component: CopyShortcut } satisfies HostSlot
