import { useState } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './commit.module.css'

const mostLines = 12
const shownLines = 8

/** What a hook wrote before it stopped a commit. The end of it says why. */
export function HookOutput({ title, output }: { title: string; output: string }) {
  const t = useTranslation()
  const [isExpanded, setExpanded] = useState(false)
  const text = output.trimEnd()
  const lines = text.split('\n')
  const isLong = lines.length > mostLines
  return (
    <div role="alert" className={styles.failure}>
      <strong>{title}</strong>
      {text !== '' && (
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- so that the keyboard can scroll it
        <pre tabIndex={0}>{isLong && !isExpanded ? lines.slice(-shownLines).join('\n') : text}</pre>
      )}
      {isLong && (
        <Button size="xs" variant="ghost" aria-expanded={isExpanded} onClick={() => setExpanded(!isExpanded)}>
          {t(isExpanded ? 'changesOverlay.commitHookHideOutput' : 'changesOverlay.commitHookShowOutput')}
        </Button>
      )}
    </div>
  )
}
