import { Code, Eye } from 'lucide-react'
import { SegmentedControl } from '#ui/components/inputs/segmented-control.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

export type MarkdownViewMode = 'preview' | 'source'

interface MarkdownViewToggleProps {
  value: MarkdownViewMode
  onChange: (value: MarkdownViewMode) => void
  /** Something keeps the view as it is; `lockedTitle` says what. */
  locked?: boolean
  lockedTitle?: string
}

/** Shows a document as it reads, or as it is written. */
export function MarkdownViewToggle({ value, onChange, locked = false, lockedTitle }: MarkdownViewToggleProps) {
  const t = useTranslation()
  const lock = locked ? { disabled: true, ...(lockedTitle && { title: lockedTitle }) } : {}
  return (
    <SegmentedControl
      iconOnly
      aria-label={t('chat.markdown.viewToggle')}
      value={value}
      onChange={onChange}
      options={[
        { value: 'preview', label: t('chat.markdown.preview'), icon: <Eye aria-hidden />, ...lock },
        { value: 'source', label: t('chat.markdown.source'), icon: <Code aria-hidden />, ...lock },
      ]}
    />
  )
}
