import { useBlocker, type ShouldBlockFn } from '@tanstack/react-router'
import { useCallback, useEffect, useState, type ReactNode } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useUnsavedWork } from '#ui/foundation/helpers/use-unsaved-work.ts'
import { ConfirmDialog } from './confirm-dialog.tsx'

interface DiscardQuestionOptions {
  /** Something was written that would be lost. */
  edited: boolean
  /** The form is drawn by a page of the window: the browser's back key, or a link from elsewhere, would take it away. */
  goesWithPage: boolean
  /** What has not become of it. */
  description: string
  onClose: () => void
}

/** A way out that waits for the person's answer. */
interface Departure {
  go: () => void
  stay: () => void
}

/** For a dialog with a form: `close` asks before it forgets what was written. Until then the page is kept as well. */
export function useDiscardQuestion({ edited, goesWithPage, description, onClose }: DiscardQuestionOptions): {
  close: () => void
  question: ReactNode
} {
  const t = useTranslation()
  const [departure, setDeparture] = useState<Departure | null>(null)
  useUnsavedWork(edited)
  // A navigation must not wait for ever, whatever has become of its question. Once answered, it hears no second answer.
  useEffect(() => () => departure?.stay(), [departure])
  return {
    close: () => (edited ? setDeparture({ go: () => {}, stay: () => {} }) : onClose()),
    question: (
      <>
        {edited && goesWithPage && <NavigationGuard onLeave={setDeparture} />}
        <ConfirmDialog
          open={departure !== null}
          destructive
          title={t('common.discardTitle')}
          description={description}
          confirmLabel={t('common.discard')}
          onConfirm={() => {
            departure?.go()
            setDeparture(null)
            onClose()
          }}
          onClose={() => setDeparture(null)}
        />
      </>
    ),
  }
}

function NavigationGuard({ onLeave }: { onLeave: (departure: Departure) => void }) {
  const shouldBlockFn = useCallback<ShouldBlockFn>(
    ({ action, current, next }) => {
      // Pages note in their address what they show.
      if (action === 'REPLACE' && next.pathname === current.pathname) return false
      return new Promise<boolean>((resolve) => onLeave({ go: () => resolve(false), stay: () => resolve(true) }))
    },
    [onLeave],
  )
  useBlocker({ shouldBlockFn, enableBeforeUnload: false })
  return null
}
