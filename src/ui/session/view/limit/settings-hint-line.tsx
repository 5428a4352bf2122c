/*
 * Draws a confirmation sentence in which the name of the setting is a button. The click sends the
 * hint's own command to the parent, which carries it out.
 */
import { CircleCheck } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import type { LimitCommand } from './limit-bar-model.ts'
import type { LimitHint } from './limit-hint.ts'
import styles from './limit-bar.module.css'

interface SettingsHintLineProps {
  hint: Extract<LimitHint, { kind: 'saved' }>
  onCommand: (command: LimitCommand) => void
}

/** Says that a choice was stored, and links to the setting. */
export function SettingsHintLine({ hint: { sentence, settings }, onCommand }: SettingsHintLineProps) {
  const button = useRef<HTMLButtonElement>(null)
  // Runs once after mounting, so later renders don't pull the focus back. Without a button the ref
  // is null and nothing happens.
  useEffect(() => button.current?.focus(), [])
  // In "Saved. See Settings." the label "Settings" starts at 11, so the button stands between
  // "Saved. See " and ".". A sentence without the label gives -1 and is drawn whole.
  const at = sentence.indexOf(settings.label)
  return (
    <p role="status" className={mergeClassNames(styles.line, styles.hint)}>
      <CircleCheck aria-hidden className={iconClass(undefined, styles.check)} />
      {at === -1 ? (
        sentence
      ) : (
        <span>
          {sentence.slice(0, at)}
          <Button ref={button} size="xs" variant="ghost" onClick={() => onCommand(settings.command)}>
            {settings.label}
          </Button>
          {sentence.slice(at + settings.label.length)}
        </span>
      )}
    </p>
  )
}
