import { useState } from 'react'
import { Popover, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import type { LinkResource, TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { linkLabel } from '#ui/tasks/menus/rows/resource-label.ts'
import { ArtifactChip, ArtifactFoldRow, FoldCounter } from './artifact-chips.tsx'
import { EntryIconStack } from './entry-icons.tsx'
import { entrySummaryText, type SummaryEntry } from './entry-summary.ts'
import styles from './chips.module.css'

const kindOf = (resource: TaskResourceRecord): SummaryEntry['kind'] =>
  resource.kind === 'link' && (resource.linkKind === 'pr' || resource.linkKind === 'issue')
    ? resource.linkKind
    : resource.kind

/** How much of each kind a task holds. */
function summaryEntries(resources: readonly TaskResourceRecord[]): SummaryEntry[] {
  const live = resources.filter(({ bindingState }) => bindingState === 'live')
  return [...Map.groupBy(live, kindOf)].map(([kind, own]) => ({
    kind,
    count: own.length,
    mergedCount: 0,
    hasChanges: false,
  }))
}

const chipsShown = 3

interface TaskSummaryLineProps {
  resources: readonly TaskResourceRecord[]
  onOpenLinks: () => void
}

/** What a task holds at a glance, and the pages that its agents have published. */
export function TaskSummaryLine({ resources, onOpenLinks }: TaskSummaryLineProps) {
  const t = useTranslation()
  const entries = summaryEntries(resources)
  const links = resources.filter((resource): resource is LinkResource => resource.kind === 'link')
  const artifacts = links
    .filter(({ linkKind }) => linkKind === 'artifact')
    .map((link) => ({ url: link.url, title: linkLabel(link) }))
  const [openUrl, setOpenUrl] = useState<string | null>(null)
  const [listOpen, setListOpen] = useState(false)
  const cardOf = (link: (typeof artifacts)[number]) => ({
    link,
    open: openUrl === link.url,
    onOpenChange: (open: boolean) => setOpenUrl(open ? link.url : null),
  })
  const folded = artifacts.slice(chipsShown)
  return (
    <div className={styles.summary}>
      <EntryIconStack entries={entries} surface="canvas" />
      <VisuallyHidden>{entries.map((entry) => entrySummaryText(entry, t)).join(', ')}</VisuallyHidden>
      {artifacts.slice(0, chipsShown).map((link) => (
        <ArtifactChip key={link.url} {...cardOf(link)} />
      ))}
      {folded.length > 0 && (
        <Popover open={listOpen} onOpenChange={setListOpen}>
          <PopoverTrigger asChild>
            <Button variant="ghost" size="xs">
              <FoldCounter count={folded.length} foldable={1} firstFold={1} />
            </Button>
          </PopoverTrigger>
          <PopoverContent>
            {folded.map((link) => (
              <ArtifactFoldRow
                key={link.url}
                {...cardOf(link)}
                listOpen={listOpen}
                onDismissFold={() => setListOpen(false)}
              />
            ))}
          </PopoverContent>
        </Popover>
      )}
      {links.length > 0 && (
        <Button variant="ghost" size="xs" onClick={onOpenLinks}>
          {t('taskPreview.links')}
        </Button>
      )}
    </div>
  )
}
