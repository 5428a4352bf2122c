/*
 * Shows a button that puts `text` on the clipboard and swaps its icon and label while
 * `flag.copied` holds. It is disabled as long as the flag reports that copying isn't available.
 */
import { Check, Copy } from 'lucide-react'
import { announceText } from '../primitives/announce-text.ts'
import { Button, type ButtonSize } from '../primitives/button/button.tsx'
import { useCopiedFlag } from '../primitives/clipboard/use-copied-flag.ts'

export interface CopyButtonProps {
  text: string
  label: string
  copiedLabel: string
  /** Spoken to people who don't see the button change. */
  announcement: string
  size?: ButtonSize
  describedBy?: string | undefined
}

export function CopyButton({ text, label, copiedLabel, announcement, size = 'sm', describedBy }: CopyButtonProps) {
  const flag = useCopiedFlag()
  const copy = async () => {
    // The announcement waits for the result, so a copy that reports failure is never announced as
    // done.
    if (await flag.copy(text)) announceText(announcement)
  }
  return (
    <Button
      variant="quiet"
      size={size}
      aria-describedby={describedBy}
      disabled={!flag.available}
      onClick={() => void copy()}
    >
      {flag.copied ? <Check aria-hidden /> : <Copy aria-hidden />}
      {flag.copied ? copiedLabel : label}
    </Button>
  )
}
