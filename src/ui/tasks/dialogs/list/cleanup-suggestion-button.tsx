/*
 * A button that runs one cleanup suggestion, labelled with how many resources it concerns. The
 * titles of those resources are shown in a tooltip and repeated in hidden text.
 */
import { Sparkles } from 'lucide-react'
import { useId } from 'react'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { resourceLabel } from '#ui/work/rows/resource-label.ts'
import type { CleanupSuggestion } from './cleanup-suggestions.ts'
import { LinesTooltip } from './row-parts.tsx'

/**
 * Keyed by suggestion alone: missing files and missing folders share one label, whatever their
 * group.
 */
const labels = {
  'archive-merged': 'taskDetail.resources.cleanup.archiveMerged',
  'archive-closed': 'taskDetail.resources.cleanup.archiveClosed',
  'remove-missing': 'taskDetail.resources.cleanup.removeMissing',
} as const

interface CleanupSuggestionButtonProps {
  suggestion: CleanupSuggestion
  resources: readonly TaskResourceRecord[]
  onRun: () => void
}

/** Takes away at once what the task could do without. */
export function CleanupSuggestionButton({ suggestion, resources, onRun }: CleanupSuggestionButtonProps) {
  const t = useTranslation()
  // Ties the button to the hidden titles, so that they are read out without the tooltip being
  // open.
  const titlesId = useId()
  const { key, ids } = suggestion
  // Titles follow the order of `resources`, not of `ids`. An id without a resource gives no title,
  // though the label's count still includes it.
  const titles = resources.filter(({ id }) => ids.includes(id)).map((resource) => resourceLabel(t, resource))
  return (
    <>
      <LinesTooltip lines={titles}>
        <Button variant="ghost" size="xs" aria-describedby={titlesId} onClick={onRun}>
          <Sparkles aria-hidden />
          {t(labels[key], { count: ids.length })}
        </Button>
      </LinesTooltip>
      <VisuallyHidden id={titlesId}>{titles.join(', ')}</VisuallyHidden>
    </>
  )
}
