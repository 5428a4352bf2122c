/*
 * Draws the row that sums up a task: icons and a text that count its live resources by kind, chips
 * for artifact links, a popover for the artifacts that do not fit, and a button for its links. The
 * counting happens in a hook, which joins the given records with worktree facts and with the
 * task's pull request items; the component lays out the result. Chips and folded rows share one
 * open address, so opening the card of one address shuts that of another.
 */
import { useState } from 'react'
import { Popover, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import { pullRequestStatus } from '#common/tasks/link-status.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { splitMergedItems, type MergeFacts } from '#ui/changes/worktrees/switcher/merged-items.ts'
import { useWorktreeFacts } from '#ui/changes/worktrees/switcher/worktree-facts.ts'
import { pullRequestReviewState } from '#ui/work/items/review-state.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { linkLabel } from '#ui/work/rows/resource-label.ts'
import { isLiveLink } from '#ui/tasks/resources/links/task-links-view.tsx'
import { useTaskItems } from '#ui/tasks/resources/links/use-task-items.ts'
import { ArtifactChip, ArtifactFoldRow, FoldCounter } from './artifact-chips.tsx'
import { EntryIconStack } from './entry-icons.tsx'
import { entrySummaryText, strongestDecision, type SummaryEntry } from './entry-summary.ts'
import styles from './chips.module.css'

/**
 * Pull request and issue links are counted apart. Any other link, an artifact for one, falls under
 * 'link', and what is no link keeps its own kind.
 */
const kindOf = (resource: TaskResourceRecord): SummaryEntry['kind'] =>
  resource.kind === 'link' && (resource.linkKind === 'pr' || resource.linkKind === 'issue')
    ? resource.linkKind
    : resource.kind

/** How much of each kind a task holds, and how it stands. */
function useSummaryEntries(taskId: string, resources: readonly TaskResourceRecord[]): SummaryEntry[] {
  // Everything below counts from this list, so a resource whose binding is not live adds to no
  // number.
  const live = resources.filter(({ bindingState }) => bindingState === 'live')
  const worktrees = live.filter((resource) => resource.kind === 'worktree')
  const { places, factsOf } = useWorktreeFacts(taskId, worktrees)
  const { items } = useTaskItems(taskId)
  // All live links go in, whatever their kind. The keys on both sides come from the same function
  // with the same 'pr' argument, so they can be compared.
  const links = new Set(live.flatMap((each) => (each.kind === 'link' ? linkUrlKey(each.url, 'pr') : [])))
  // Pull requests of the task that no live link leads to have no say in the decision. While there
  // are no items yet, the list is empty.
  const decision = strongestDecision(
    (items?.pullRequests ?? [])
      .filter(({ entry }) => links.has(linkUrlKey(entry.pullRequest.url, 'pr')))
      .map(({ entry }) => pullRequestReviewState(entry.pullRequest)),
  )
  // The record holds under `status` what the status helper is given as `state`, hence the
  // renaming.
  const isMerged = (resource: TaskResourceRecord) =>
    resource.kind === 'link' && pullRequestStatus({ ...resource, state: resource.status }) === 'merged'
  // Groups come in the order in which their kinds first appear, and a kind without live resources
  // has no entry: worktree, pr, worktree gives worktrees with count 2, then pr with count 1.
  // Merged worktrees are counted from their facts, other kinds from their link status.
  return [...Map.groupBy(live, kindOf)].map(([kind, own]) => ({
    kind,
    count: own.length,
    mergedCount:
      kind === 'worktree' ? splitMergedItems(places, factsOf, () => 0).mergedItems.length : own.filter(isMerged).length,
    ...(kind === 'pr' && { decision }),
    hasChanges: kind === 'worktree' && places.some((place) => hasUncommitted(factsOf(place))),
  }))
}

/**
 * Facts that have not come count as no changes. Folders whose files were not counted do count as
 * changes, even with zero uncommitted files.
 */
const hasUncommitted = (facts: MergeFacts | undefined): boolean =>
  facts !== undefined && (facts.uncommittedFiles > 0 || facts.uncountedFolders)

const chipsShown = 3

interface TaskSummaryLineProps {
  taskId: string
  resources: readonly TaskResourceRecord[]
  onOpenLinks: () => void
}

/** What a task holds at a glance, and the pages that its agents have published. */
export function TaskSummaryLine({ taskId, resources, onOpenLinks }: TaskSummaryLineProps) {
  const t = useTranslation()
  const entries = useSummaryEntries(taskId, resources)
  const links = resources.filter(isLiveLink)
  const artifacts = links
    .filter(({ linkKind }) => linkKind === 'artifact')
    .map((link) => ({ url: link.url, title: linkLabel(link) }))
  // The address of the artifact whose card is open, or null. It is kept apart from `listOpen`, so
  // a row can dismiss the fold without changing which card is open.
  const [openUrl, setOpenUrl] = useState<string | null>(null)
  const [listOpen, setListOpen] = useState(false)
  const cardOf = (link: (typeof artifacts)[number]) => ({
    link,
    open: openUrl === link.url,
    onOpenChange: (open: boolean) => setOpenUrl(open ? link.url : null),
  })
  // With five artifacts, the first three become chips and two are folded. With three or fewer this
  // is empty and no popover is drawn.
  const folded = artifacts.slice(chipsShown)
  return (
    <div className={styles.summary}>
      <EntryIconStack entries={entries} surface="canvas" />
      <span className={styles.summaryText}>{entries.map((entry) => entrySummaryText(entry, t)).join(', ')}</span>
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
