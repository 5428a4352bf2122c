/*
 * Offers the actions between a branch and its remotes in one dropdown, including those that aren't
 * the next step. The outer component holds only whether the menu is open, and the body decides
 * from the sync actions which entries appear and which are locked. Fetch, pull, push and
 * force-push go through the shared run function, publishing goes through the push dialog, and
 * updating and renaming are handed back to the caller. An entry is left out where it has no
 * meaning, and locked with a reason where something stands in its way for now.
 */
import {
  CloudUpload,
  Ellipsis,
  GitMerge,
  Pencil,
  RefreshCw,
  Upload,
  Download,
  TriangleAlert,
  Undo2,
} from 'lucide-react'
import { useState } from 'react'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '#ui/components/menus/dropdown-menu.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { dropdownMenuParts } from '#ui/components/menus/menu-kinds.ts'
import { findUpdateBlock } from '#ui/work/git/paused-operation.ts'
import { MergeTargetMenuEntry, UpstreamMenuEntry } from './pickers/menu-entries.tsx'
import { AheadBehindLabel } from '#ui/work/git/ahead-behind-label.tsx'
import { SyncMenuItem } from './status/sync-menu-item.tsx'
import type { SyncActions } from './use-sync-actions.tsx'

interface SyncMenuProps {
  path: string
  actions: SyncActions
  onUpdate: () => void
  onRename: () => void
}

/** Everything that can be done between a branch and its remotes. */
export function SyncMenu(props: SyncMenuProps) {
  const t = useTranslation()
  // Kept here rather than inside the dropdown, so that the target and upstream entries in the body
  // can close the whole menu themselves.
  const [isOpen, setOpen] = useState(false)
  return (
    <DropdownMenu open={isOpen} onOpenChange={setOpen}>
      <DropdownMenuTrigger asChild>
        <IconButton size="xs" label={t('worktreeTab.sync.options')}>
          <Ellipsis aria-hidden />
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <SyncMenuBody {...props} closeMenu={() => setOpen(false)} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

interface SyncMenuBodyProps extends SyncMenuProps {
  closeMenu: () => void
}

function SyncMenuBody({ path, actions, onUpdate, onRename, closeMenu }: SyncMenuBodyProps) {
  const t = useTranslation()
  const parts = dropdownMenuParts
  // The item component is passed into each entry, and the two picker entries get the whole set of
  // parts, so all of them are built from the same kind of menu.
  const { Item, Separator } = parts
  const { status, remote, tips, target, remotes, run, busy } = actions
  const { upstream, ahead, behind, rebased } = remote
  const isDetached = status.detached
  // Both sides have commits that the other lacks, as with 2 ahead and 1 behind. Push is locked
  // then, and force-push appears as the way to overwrite the remote. With 2 ahead and 0 behind a
  // plain push is enough, so force-push stays out.
  const hasDiverged = ahead > 0 && behind > 0
  const detachedTip = isDetached ? t('git.pullDetachedTooltip') : undefined
  // One block serves both the pull and the update, and its text tells the reason. It comes before
  // the hint about a missing upstream, so the more pressing reason is the one shown.
  const updateBlock = findUpdateBlock(t, status)
  // A rebased branch is behind because its own old commits are still on the remote, so it gets a
  // hint about force-pushing. That also makes force-push an ordinary entry instead of a
  // destructive one.
  const pushBlockKey = rebased ? 'worktreeTab.sync.rebasedForcePushHintNoTarget' : 'worktreeTab.sync.pushBehindHint'
  // Explains the lock that push has whenever behind is above 0. A detached head is named first, as
  // no push is possible there at all.
  const pushBlock = behind > 0 && upstream !== null ? t(pushBlockKey, { upstream }) : undefined
  // Looks at the upstream in git's status, not at the one in remote that decides whether the
  // publish entry appears. The two can differ: git may have an upstream set where remote has null,
  // and publishing then has to replace it. The upstream picker calls this too.
  const publish = () => actions.push.publishTo({ branch: status.branch, replaceUpstream: status.upstream !== null })
  return (
    <>
      {remotes.length > 0 && (
        <SyncMenuItem
          Item={Item}
          icon={RefreshCw}
          label={t('git.fetch')}
          hint={tips.fetch}
          locked={busy}
          onSelect={() => run('fetch')}
        />
      )}
      <SyncMenuItem
        Item={Item}
        icon={Download}
        label={t('git.pull')}
        hint={tips.pull}
        trailing={behind > 0 && <AheadBehindLabel verb="" ahead={0} behind={behind} />}
        tip={updateBlock ?? (upstream === null ? t('git.pullNoUpstreamTooltip') : undefined)}
        locked={busy || updateBlock !== undefined || upstream === null}
        onSelect={() => run('pull')}
      />
      {upstream !== null && (
        <SyncMenuItem
          Item={Item}
          icon={Upload}
          label={t('git.push')}
          hint={tips.push}
          trailing={ahead > 0 && <AheadBehindLabel verb="" ahead={ahead} behind={0} />}
          tip={detachedTip ?? pushBlock}
          locked={busy || isDetached || behind > 0}
          onSelect={() => run('push')}
        />
      )}
      {upstream !== null && hasDiverged && (
        <SyncMenuItem
          Item={Item}
          icon={TriangleAlert}
          variant={rebased ? 'default' : 'destructive'}
          label={t('worktreeTab.sync.forcePush')}
          hint={t('worktreeTab.sync.forcePushHint', { upstream })}
          locked={busy}
          handsOffFocus
          onSelect={() => run('force-push')}
        />
      )}
      {upstream === null && !isDetached && remotes.length > 0 && (
        <SyncMenuItem
          Item={Item}
          icon={CloudUpload}
          label={t('worktreeTab.sync.publishChoose')}
          locked={busy}
          handsOffFocus
          onSelect={publish}
        />
      )}
      <Separator />
      {target && (
        <SyncMenuItem
          Item={Item}
          icon={actions.canUndoUpdate ? Undo2 : GitMerge}
          label={actions.canUndoUpdate ? t('sync.update.reopen') : t('worktreeTab.sync.title.update', { target })}
          tip={updateBlock}
          locked={updateBlock !== undefined}
          onSelect={onUpdate}
        />
      )}
      <MergeTargetMenuEntry path={path} label={t('mergeTarget.change')} parts={parts} closeMenu={closeMenu} />
      {remotes.length > 0 && <UpstreamMenuEntry path={path} parts={parts} closeMenu={closeMenu} onPublish={publish} />}
      {!isDetached && (
        <SyncMenuItem Item={Item} icon={Pencil} label={t('sync.rename.action')} handsOffFocus onSelect={onRename} />
      )}
    </>
  )
}
