/*
 * Shows the prompt that waits for a shortcut's new keys. Each captured press is turned into a
 * combination by toComboText and then held against the reserved ones. A free combination goes to
 * onRecord, while a reserved one is refused in the status line and the recorder goes on listening
 * for another try.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { comboKeycaps } from '#ui/components/primitives/hotkeys/combo-text.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { captureShortcutKeys, type CapturedKey } from './key-capture.ts'
import { findReservedReason, reservedComboMessage, toComboText } from './recorded-combo.ts'
import styles from './shortcuts.module.css'

interface ShortcutRecorderProps {
  label: string
  isMac: boolean
  onRecord: (combo: string) => void
  onCancel: () => void
  /** The person has gone on elsewhere. */
  onLeave: () => void
}

/** Waits for the new keys. Until then, no key press does anything else. */
export function ShortcutRecorder({ label, isMac, onRecord, onCancel, onLeave }: ShortcutRecorderProps) {
  const t = useTranslation()
  const [refusal, setRefusal] = useState<string>()
  const hear = useEffectEvent((press: CapturedKey) => {
    // A key that is held down sends repeats, which would be judged again and again as new presses.
    if (press.repeat) return
    const combo = toComboText(press, isMac)
    // Null means no combination yet, as when Control alone is down, so the wait goes on.
    if (combo === null) return
    // Cancelling comes before the reserved check, so Escape alone is neither recorded nor refused.
    if (combo === 'Escape') return onCancel()
    const reason = findReservedReason(combo, isMac)
    if (!reason) return onRecord(combo)
    const shown = comboKeycaps(combo, { isMac, t })
    setRefusal(reservedComboMessage(t, reason, shown.map(({ label: name }) => name).join('+'), isMac))
  })
  // Capturing starts once per mount, and what captureShortcutKeys returns serves as the cleanup.
  // As hear is an effect event, a press still meets the current props without capturing anew.
  useEffect(() => captureShortcutKeys((press) => hear(press)), [])
  const cancelButton = useRef<HTMLButtonElement>(null)
  // Focus starts on the cancel button, so that its blur can tell when the person has gone on
  // elsewhere.
  useEffect(() => cancelButton.current?.focus(), [])
  return (
    <div role="group" aria-label={t('settings.shortcuts.recordNamed', { label })} className={styles.recorder}>
      <p role="status">{refusal ?? t('settings.shortcuts.press')}</p>
      <Button size="xs" onClick={onCancel} onBlur={onLeave} ref={cancelButton}>
        {t('common.cancel')}
      </Button>
    </div>
  )
}
