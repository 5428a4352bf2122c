/*
 * Shows the raw text of a failure and lets the person copy it. The box prints the message in full
 * under a title, while the small button carries its text unseen, for places that already explain
 * the failure. Both take their clipboard state from `useCopiedFlag`, each with a flag of its own,
 * so copying in one doesn't mark the other as copied.
 */
import { Check, CircleAlert, Copy } from 'lucide-react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useCopiedFlag } from '#ui/components/primitives/clipboard/use-copied-flag.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '../remote-settings.module.css'

interface DiagnosticErrorBoxProps {
  title: string
  /** What can be passed on to whoever runs the host. */
  message: string
}

export function DiagnosticErrorBox({ title, message }: DiagnosticErrorBoxProps) {
  const t = useTranslation()
  // Only `message` goes to the clipboard; the translated title stays behind.
  const { available, copied, copy } = useCopiedFlag()
  return (
    <div role="alert" className={styles.errorBox}>
      <CircleAlert aria-hidden />
      <h3>{title}</h3>
      <IconButton
        size="sm"
        label={t('remote.diagnostics.copyError')}
        disabled={!available}
        onClick={() => void copy(message)}
      >
        {copied ? <Check aria-hidden /> : <Copy aria-hidden />}
      </IconButton>
      <pre>{message}</pre>
    </div>
  )
}

/** For an explained failure: what the program itself said. */
export function CopyDiagnostic({ text }: { text: string }) {
  const t = useTranslation()
  const { available, copied, copy } = useCopiedFlag()
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button
          size="xs"
          disabled={!available}
          onClick={(event) => {
            // The button can sit inside something that is itself clickable. Without this, a copy
            // would also set off the click handlers of the elements around it.
            event.stopPropagation()
            void copy(text)
          }}
        >
          {t(copied ? 'toast.copied' : 'contextMenu.copy')}
        </Button>
      </TooltipTrigger>
      <TooltipContent>{t('remote.wizard.copyDiagnostic')}</TooltipContent>
    </Tooltip>
  )
}
