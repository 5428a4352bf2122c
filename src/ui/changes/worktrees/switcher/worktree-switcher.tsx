import { useQueries } from '@tanstack/react-query'
import { Check, ChevronsUpDown, GitBranch, GitMerge } from 'lucide-react'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { baseName } from '#common/text/base-name.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { PickerItemText } from '#ui/components/menus/picker.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSyncDetectMany } from '#ui/changes/data/sync-reads.ts'
import { useWorktreeStatuses } from '#ui/changes/data/worktree-reads.ts'
import { countUncommitted } from '#ui/changes/sync/status/branch-summary.ts'
import { ownPullRequestsOf } from '#ui/changes/sync/status/own-pull-requests.ts'
import { worktreeCorrelationsQuery } from '#ui/tasks/data/link-correlations.ts'
import { countPills, summarizeForSwitcher } from '../pills/pill-counts.ts'
import { leftoverText, mergedItemLabel, splitMergedItems, type ActiveItem, type MergeFacts } from './merged-items.ts'
import { useStableOrder } from './stable-order.ts'

interface WorktreeSwitcherProps {
  taskId: string
  /** All of the task. */
  worktrees: readonly WorktreeResource[]
  /** The resource that is shown. */
  selectedId: string
  onPick: (worktree: WorktreeResource) => void
}

/** Leads from a task's worktree to its others, and tells what each holds. */
export function WorktreeSwitcher(props: WorktreeSwitcherProps) {
  const t = useTranslation()
  if (props.worktrees.length < 2) return null
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton size="xs" label={t('taskPreview.otherWorktrees')}>
          <ChevronsUpDown aria-hidden />
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <SwitcherItems {...props} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

interface Place extends ActiveItem {
  resource: WorktreeResource
  path: string
}

const toPlace = (resource: WorktreeResource): Place => ({
  resource,
  id: resource.id,
  path: resource.goneAt === null ? (resource.path ?? '') : '',
  branch: resource.branch ?? baseName(resource.path ?? resource.repo.name),
  repoName: resource.repo.name,
})

/** What is read for them is read while the menu is open. */
function SwitcherItems({ taskId, worktrees, selectedId, onPick }: WorktreeSwitcherProps) {
  const t = useTranslation()
  const client = useBackendClient()
  const places = worktrees.map(toPlace)
  const statuses = useWorktreeStatuses(places).loaded
  const { detects } = useSyncDetectMany(places)
  const correlations = useQueries({
    queries: worktrees.map(({ repo, worktreeId }) => ({
      ...worktreeCorrelationsQuery(client, { repoId: repo.id, worktreeId, taskId }),
      staleTime: Infinity,
    })),
  })
  const pullRequestsOf = ({ id }: ActiveItem) =>
    ownPullRequestsOf(correlations[places.findIndex((place) => place.id === id)]?.data?.pullRequests ?? [])

  function factsOf(place: Place): MergeFacts | undefined {
    const status = statuses.get(place.id)
    if (!status) return undefined
    return {
      detection: detects.get(place.id),
      pullRequests: pullRequestsOf(place),
      // That folder is no place whose work is over.
      mainOnDefaultBranch: place.resource.isMain,
      ...countUncommitted(status),
      head: status.head,
    }
  }
  const { active, merged } = splitMergedItems(useStableOrder(places), factsOf, () => 0)
  const hasSeveralRepos = new Set(places.map(({ repoName }) => repoName)).size > 1
  const pick = (id: string) => () => onPick(worktrees.find((worktree) => worktree.id === id)!)
  const nameOf = ({ branch, repoName }: ActiveItem) => (hasSeveralRepos ? `${branch} · ${repoName}` : branch)
  return (
    <>
      {active.map((item) => {
        const status = statuses.get(item.id)
        const counts = countPills({ status, detection: detects.get(item.id), pullRequests: pullRequestsOf(item) })
        return (
          <DropdownMenuItem key={item.id} aria-current={item.id === selectedId || undefined} onSelect={pick(item.id)}>
            <GitBranch aria-hidden className={iconClass()} />
            <PickerItemText name={nameOf(item)} description={status && summarizeForSwitcher(t, counts)} />
            {item.id === selectedId && <Check aria-hidden className={iconClass()} />}
          </DropdownMenuItem>
        )
      })}
      {merged.length > 0 && <DropdownMenuLabel>{t('sync.oneLine.mergedSomewhere')}</DropdownMenuLabel>}
      {merged.map((item) => (
        <DropdownMenuItem
          key={item.id}
          aria-label={mergedItemLabel(t, item)}
          aria-current={item.id === selectedId || undefined}
          onSelect={pick(item.id)}
        >
          <GitMerge aria-hidden className={iconClass()} />
          <PickerItemText name={nameOf(item)} description={leftoverText(t, item)} />
          {item.id === selectedId && <Check aria-hidden className={iconClass()} />}
        </DropdownMenuItem>
      ))}
    </>
  )
}
