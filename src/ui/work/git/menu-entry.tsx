/*
 * Offers a pull entry, a push or publish entry, both, or nothing, depending on how the worktree's
 * branch stands to its remote branch. The git status, the detected target, the remote names and,
 * for a diverged branch, the sync status flow into `readRemoteState`, whose answer alone decides
 * what is drawn. Pulling is done here, while pushing is left to the caller's `onPush`.
 */
import { CloudUpload, Download, Upload } from 'lucide-react'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { MenuParts } from '#ui/components/menus/menu-kinds.ts'
import { useSyncDetect, useSyncStatus } from './sync-reads.ts'
import { useWorktreeStatus } from './worktree-git-state.ts'
import { useRemoteNames } from './upstream-picker.tsx'
import { AheadBehindLabel } from './ahead-behind-label.tsx'
import { readRemoteState } from './remote-state.ts'
import { usePull } from './git-update.ts'

interface WorktreeSyncEntryProps {
  path: string
  parts: MenuParts
  /** Draw a separator above the entry, if the entry shows anything. */
  separated: boolean
  /** Pushes or publishes. It may open a dialog, which it does after the menu has closed. */
  onPush: () => void
}

/** The menu entries that pull and push a worktree's branch. */
export function WorktreeSyncEntry({ path, parts, separated, onPush }: WorktreeSyncEntryProps) {
  const t = useTranslation()
  const pull = usePull(path)
  const status = useWorktreeStatus(path)
  const { data: detection } = useSyncDetect(path)
  const remotes = useRemoteNames(path)
  // The sync status serves only to tell a rebased branch from one that has truly diverged, and
  // `readRemoteState` looks at it only with both counts above 0. Other branches are spared the
  // request.
  const hasDiverged = status !== undefined && !status.detached && status.ahead > 0 && status.behind > 0
  const { data: syncStatus, isLoading } = useSyncStatus(path, status?.branch, { enabled: hasDiverged })
  // A query that isn't enabled doesn't count as loading, so a branch that hasn't diverged isn't
  // held up here. A diverged one waits, because without the sync status a rebased branch would
  // briefly be offered a pull.
  if (!status || !detection || !remotes || isLoading) return null
  const remote = readRemoteState({
    status,
    target: detection.target,
    syncStatus,
    hasRemote: remotes.length > 0,
  })
  const { next, ahead, behind, rebased } = remote
  // No next action also means no pull entry: with a detached head, a paused operation or no commit
  // yet, `behind` may still be above 0.
  if (next === null) return null
  const pullClick = () => pull().catch((err: unknown) => toast.error({ title: t('sync.failed.pull'), cause: err }))
  // Goes by `ahead`, not by `next`, so a diverged branch gets both entries: with 2 ahead and 3
  // behind, `next` is 'pull', yet pushing is offered too. If it was rebased, only the push entry
  // remains.
  const mayPush = next === 'publish' || ahead > 0
  const PushIcon = next === 'publish' ? CloudUpload : Upload
  return (
    <>
      {separated && <parts.Separator />}
      {behind > 0 && !rebased && (
        <parts.Item onSelect={() => void pullClick()}>
          <Download aria-hidden className={iconClass()} />
          {t('git.pull')}
          <AheadBehindLabel verb="" ahead={0} behind={behind} />
        </parts.Item>
      )}
      {mayPush && (
        <parts.Item handsOffFocus onSelect={onPush}>
          <PushIcon aria-hidden className={iconClass()} />
          {t(next === 'publish' ? 'worktreeTab.sync.publish' : 'git.push')}
          {ahead > 0 && <AheadBehindLabel verb="" ahead={ahead} behind={0} />}
        </parts.Item>
      )}
    </>
  )
}
