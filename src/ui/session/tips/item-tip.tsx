/*
 * Picks the tooltip for whatever item a task shows. Sessions and files go to components of their
 * own, which load more data through hooks; terminals, other resources and pull requests found by
 * branch take the tip that their row model already carries. The union has no common tag, so the
 * key that is present decides the case.
 */
import type { SessionRecord } from '#common/session/record.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'
import { FileResourceTip } from './file-resource-tip.tsx'
import { foundByBranchRowModel, resourceRowModel, type FoundPullRequest } from '#ui/work/rows/resource-rows.tsx'
import { RowTip, SessionTip } from './session-tip.tsx'
import { terminalRowModel } from '#ui/work/rows/terminal-rows.tsx'

/** Anything that a task's rail, switcher or tabs show. */
export type HeldItem =
  | { session: SessionRecord }
  | { terminal: ListedTerminal }
  | { resource: TaskResourceRecord }
  | { branchPr: FoundPullRequest }

/** The tooltip of such an item. Give the tooltip the size `card`. */
export function HeldItemTip({ item }: { item: HeldItem }) {
  const t = useTranslation()
  // Until the repositories are loaded the map is built from an empty list, and a session's tip
  // then has no repository row.
  const repoNames = repoDisplayNames(useRepositoryList().data ?? [])
  if ('session' in item) return <PlacedSessionTip session={item.session} repoNames={repoNames} />
  if ('resource' in item && item.resource.kind === 'file') {
    return <FileResourceTip resource={item.resource} title={item.resource.name} />
  }
  // A row model without a tip still gets a tooltip, with its name as title and no rows.
  const { name, tip = { title: name, rows: [] } } =
    'terminal' in item
      ? terminalRowModel(item.terminal, t)
      : 'resource' in item
        ? resourceRowModel(item.resource, { t, repoNames })
        : foundByBranchRowModel(item.branchPr, t)
  return <RowTip tip={tip} />
}

interface PlacedSessionTipProps {
  session: SessionRecord
  repoNames: ReadonlyMap<string, string>
}

function PlacedSessionTip({ session, repoNames }: PlacedSessionTipProps) {
  const { data: resources = [] } = useTaskResources(session.taskId)
  // The session itself carries no branch here; it comes from the task's worktree resource with the
  // same id.
  const home = resources.find((resource) => resource.kind === 'worktree' && resource.worktreeId === session.worktreeId)
  // The kind is checked again because the two-part condition in `find` doesn't narrow the type. An
  // empty branch becomes undefined.
  const branch = (home?.kind === 'worktree' && home.branch) || undefined
  return <SessionTip session={session} branch={branch} repo={repoNames.get(session.repoId)} />
}
