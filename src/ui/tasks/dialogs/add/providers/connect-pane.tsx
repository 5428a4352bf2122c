/*
 * Shows the tiles of the providers and the buttons under them while somebody connects one. The
 * entry drives both parts: a change of it moves the focus into the tiles, and its value picks the
 * footer's main button.
 */
import { useEffect, useRef, type ComponentType } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { DialogFooter } from '#ui/components/primitives/dialog/dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ConnectEntry } from './use-connect-entry.ts'

/** The providers that can be connected. */
export function ConnectPane({ entry, Tiles }: { entry: ConnectEntry; Tiles: ComponentType }) {
  const pane = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // Whoever has an address in the clipboard pastes it at once.
    if (document.activeElement instanceof HTMLInputElement) return
    const first = pane.current?.querySelector<HTMLElement>('button:not(:disabled)')
    ;(first ?? pane.current?.querySelector('button'))?.focus()
  }, [entry])
  // The tiles come in as a component, so the focus is sought from this wrapper.
  return (
    <div ref={pane}>
      <Tiles />
    </div>
  )
}

interface ConnectFooterProps {
  entry: ConnectEntry
  canContinue: boolean
  onContinue: () => void
  onClose: () => void
}

export function ConnectFooter({ entry, canContinue, onContinue, onClose }: ConnectFooterProps) {
  const t = useTranslation()
  // With 'picker' the way back is offered even if `canContinue` is false. With 'empty' the button
  // depends on it.
  const isBack = entry === 'picker'
  return (
    <DialogFooter>
      <Button onClick={onClose}>{t('taskDetail.addDialog.connect.cancel')}</Button>
      {(isBack || canContinue) && (
        <Button variant="primary" onClick={onContinue}>
          {t(isBack ? 'taskDetail.addDialog.connect.back' : 'taskDetail.addDialog.connect.continue')}
        </Button>
      )}
    </DialogFooter>
  )
}
