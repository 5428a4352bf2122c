import { Code, Eye } from 'lucide-react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './markdown-view-toggle.module.css'

export type MarkdownViewMode = 'preview' | 'source'

interface MarkdownViewToggleProps {
  value: MarkdownViewMode
  onChange: (value: MarkdownViewMode) => void
  /** Something keeps the view as it is; `lockedTitle` says what. */
  locked?: boolean
  lockedTitle?: string | undefined
}

const icons = { preview: Eye, source: Code }

/** Shows a document as it reads, or as it is written. */
export function MarkdownViewToggle({ value, onChange, locked = false, lockedTitle }: MarkdownViewToggleProps) {
  const t = useTranslation()
  return (
    <div role="group" aria-label={t('chat.markdown.viewToggle')} className={styles.group}>
      {(['preview', 'source'] as const).map((mode) => {
        const Icon = icons[mode]
        const label = t(`chat.markdown.${mode}`)
        return (
          <IconButton
            key={mode}
            size="xs"
            label={locked && lockedTitle ? `${label}. ${lockedTitle}` : label}
            aria-pressed={value === mode}
            aria-disabled={locked}
            className={mergeClassNames(styles.option, value === mode && styles.chosen)}
            onClick={() => onChange(mode)}
          >
            <Icon aria-hidden />
          </IconButton>
        )
      })}
    </div>
  )
}
