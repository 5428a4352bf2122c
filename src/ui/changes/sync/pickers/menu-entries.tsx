/*
 * Builds the menu entries that open a submenu with a searchable picker, one for the merge target
 * and one for the upstream. Each entry reads the worktree's status by path and decides between a
 * disabled item, nothing, and the submenu, whose picker gets closeMenu as its onDone. Both
 * submenus share one frame, which also keeps the keyboard focus in the picker's search field.
 */
import { CloudUpload, GitMerge } from 'lucide-react'
import { useEffect, useRef, type ReactNode } from 'react'
import { DisabledMenuItem } from '#ui/components/menus/menu-items.tsx'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { MenuParts } from '#ui/components/menus/menu-kinds.ts'
import { MenuSubmenu } from '#ui/work/menus/drawing/menu-submenu.tsx'
import { useSyncDetect } from '#ui/work/git/sync-reads.ts'
import { useWorktreeStatus } from '#ui/work/git/worktree-git-state.ts'
import { liveUpstreamOf } from '#ui/work/git/branch-summary.ts'
import { MergeTargetPicker } from './merge-target-picker.tsx'
import { UpstreamPicker } from '#ui/work/git/upstream-picker.tsx'
import styles from '#ui/work/git/pickers.module.css'

interface PickerSubmenuProps {
  parts: MenuParts
  label: string
  /**
   * Null and undefined both leave the hint out, so a caller can pass on a value that hasn't
   * loaded.
   */
  hint: string | null | undefined
  icon: IconComponent
  repoPath: string
  branch: string
  onDone: () => void
}

const PickerSubmenu = ({
  parts,
  label,
  hint,
  icon,
  children,
}: Pick<PickerSubmenuProps, 'parts' | 'label' | 'hint' | 'icon'> & { children: ReactNode }) => (
  <MenuSubmenu
    parts={parts}
    icon={icon}
    label={label}
    {...(hint && { hint: <span className={styles.hint}>{hint}</span> })}
  >
    <SearchKeepsFocus>{children}</SearchKeepsFocus>
  </MenuSubmenu>
)

/** Menus take the focus themselves, by key as by pointer; in this one, the search field is what has the keys. */
function SearchKeepsFocus({ children }: { children: ReactNode }) {
  const box = useRef<HTMLDivElement>(null)
  // Runs once, on mount, so the menu element found here is also the one that the cleanup takes its
  // listeners from.
  useEffect(() => {
    const menu = box.current?.closest<HTMLElement>('[role="menu"]')
    const focusSearch = (event: Event) => {
      // Focus that lands on the menu element itself is passed on to the input, while focus on
      // something inside the menu stays where it is. That also ends the chain: focusing the input
      // fires focusin again, but with the input as its target.
      if (event.type === 'pointerenter' || event.target === menu) box.current?.querySelector('input')?.focus()
    }
    menu?.addEventListener('focusin', focusSearch)
    // Unlike focusin, pointerenter doesn't bubble, so this fires when the pointer comes into the
    // menu, not on each move between its items.
    menu?.addEventListener('pointerenter', focusSearch)
    // The menu may already have the focus when this effect runs, and then no focusin follows to
    // act on.
    if (document.activeElement === menu) box.current?.querySelector('input')?.focus()
    return () => {
      menu?.removeEventListener('focusin', focusSearch)
      menu?.removeEventListener('pointerenter', focusSearch)
    }
  }, [])
  return <div ref={box}>{children}</div>
}

/**
 * What remains in look is the label, hint, icon and menu parts, which the frame needs; the rest
 * goes to the picker.
 */
export const MergeTargetSubmenu = ({ repoPath, branch, onDone, ...look }: PickerSubmenuProps) => (
  <PickerSubmenu {...look}>
    <MergeTargetPicker repoPath={repoPath} branch={branch} onDone={onDone} />
  </PickerSubmenu>
)

export const UpstreamSubmenu = ({
  repoPath,
  branch,
  onDone,
  onPublish,
  ...look
}: PickerSubmenuProps & { onPublish: () => void }) => (
  <PickerSubmenu {...look}>
    <UpstreamPicker repoPath={repoPath} branch={branch} onDone={onDone} onPublish={onPublish} />
  </PickerSubmenu>
)

interface MenuEntryProps {
  path: string
  parts: MenuParts
  closeMenu: () => void
}

/** Where the worktree's branch is to land, and the way to change that. */
export function MergeTargetMenuEntry({ path, label, parts, closeMenu }: MenuEntryProps & { label: string }) {
  const t = useTranslation()
  const status = useWorktreeStatus(path)
  const { data: detection } = useSyncDetect(path)
  // The entry stays visible but disabled in both cases, and its reason tells them apart: a status
  // still loading, or a detached head, which has no branch to set a target for.
  if (!status || status.detached) {
    const reason = t(status ? 'mergeTarget.changeLockedDetached' : 'worktreeTab.sync.loading')
    return <DisabledMenuItem Item={parts.Item} icon={GitMerge} label={label} reason={reason} />
  }
  // The submenu doesn't wait for the detection; until a target is known, it just has no hint.
  return (
    <MergeTargetSubmenu
      parts={parts}
      label={label}
      hint={detection?.target}
      icon={GitMerge}
      repoPath={path}
      branch={status.branch}
      onDone={closeMenu}
    />
  )
}

export function UpstreamMenuEntry({ path, parts, closeMenu, onPublish }: MenuEntryProps & { onPublish: () => void }) {
  const t = useTranslation()
  const status = useWorktreeStatus(path)
  if (!status) {
    const reason = t('worktreeTab.sync.loading')
    return <DisabledMenuItem Item={parts.Item} icon={CloudUpload} label={t('upstream.set')} reason={reason} />
  }
  // A detached head hides this entry altogether, where the merge target's entry stays and gives a
  // reason.
  if (status.detached) return null
  const live = liveUpstreamOf(status)
  // Three cases: with no upstream the label offers to set one and there is no hint; with a live
  // upstream the hint names it; with one that is recorded but not live, the label offers a change
  // and the hint says that it wasn't found.
  return (
    <UpstreamSubmenu
      parts={parts}
      label={t(status.upstream === null ? 'upstream.set' : 'upstream.change')}
      hint={live ?? (status.upstream && t('upstream.mark.notFound'))}
      icon={CloudUpload}
      repoPath={path}
      branch={status.branch}
      onDone={closeMenu}
      onPublish={onPublish}
    />
  )
}
