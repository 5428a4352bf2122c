/*
 * A button that copies a text and, while `copied` holds, shows a check mark and a changed label.
 * It is disabled when copying isn't available or there is no text.
 */
import { Check, Copy } from 'lucide-react'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useCopiedFlag } from '#ui/components/primitives/clipboard/use-copied-flag.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

/** For a while after it was pressed, it says that the text is copied. */
export function CopyIconButton({ text, label }: { text: string; label: string }) {
  const t = useTranslation()
  const { copied, available, copy } = useCopiedFlag()
  // Serves both as the label and as the announcement, which is made only when the copy resolves to
  // a truthy result.
  const copiedText = t('taskDetail.note.copied')
  return (
    <IconButton
      size="xs"
      label={copied ? copiedText : label}
      disabled={!available || text === ''}
      onClick={() => void copy(text).then((isCopied) => isCopied && announceText(copiedText))}
    >
      {copied ? <Check aria-hidden /> : <Copy aria-hidden />}
    </IconButton>
  )
}
