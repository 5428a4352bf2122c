import { useEffect, useState, type ReactNode } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { holdUnsavedWork } from '#ui/foundation/unsaved-work.ts'
import { ConfirmDialog } from './confirm-dialog.tsx'

interface DiscardQuestionOptions {
  /** Something was written that would be lost. */
  edited: boolean
  /** What has not become of it. */
  description: string
  onClose: () => void
}

/** For a dialog with a form: `close` asks before it forgets what was written. Until then the page is kept as well. */
export function useDiscardQuestion({ edited, description, onClose }: DiscardQuestionOptions): {
  close: () => void
  question: ReactNode
} {
  const t = useTranslation()
  const [isAsking, setAsking] = useState(false)
  useEffect(() => (edited ? holdUnsavedWork() : undefined), [edited])
  return {
    close: () => (edited ? setAsking(true) : onClose()),
    question: (
      <ConfirmDialog
        open={isAsking}
        destructive
        title={t('common.discardTitle')}
        description={description}
        confirmLabel={t('common.discard')}
        onConfirm={onClose}
        onClose={() => setAsking(false)}
      />
    ),
  }
}
