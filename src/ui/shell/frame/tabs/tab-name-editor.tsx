/*
 * A text field that takes the focus with its whole name selected and reports how the editing
 * ended. The text is handed over on Escape and blur too, so the owner decides by the reason
 * whether to keep it.
 */
import { useEffect, useRef } from 'react'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

type EndReason = 'enter' | 'escape' | 'blur'

interface TabNameEditorProps {
  name: string
  /** Heard once. */
  onEnd: (value: string, reason: EndReason) => void
  className?: string
}

export function TabNameEditor({ name, onEnd, className }: TabNameEditorProps) {
  const t = useTranslation()
  const input = useRef<HTMLInputElement>(null)
  const hasEnded = useRef(false)
  useEffect(() => {
    input.current?.focus()
    input.current?.select()
  }, [])
  function end(reason: EndReason) {
    // An owner that removes the field after Enter may cause a blur, which must not count as a
    // second end.
    if (hasEnded.current) return
    hasEnded.current = true
    onEnd(input.current?.value ?? name, reason)
  }
  return (
    <Input
      ref={input}
      defaultValue={name}
      aria-label={t('dashboard.tabs.nameLabel')}
      className={className}
      onBlur={() => end('blur')}
      onKeyDown={(event) => {
        // While an input method is composing, Enter and Escape belong to it.
        if ((event.key !== 'Enter' && event.key !== 'Escape') || event.nativeEvent.isComposing) return
        event.preventDefault()
        end(event.key === 'Enter' ? 'enter' : 'escape')
      }}
    />
  )
}
