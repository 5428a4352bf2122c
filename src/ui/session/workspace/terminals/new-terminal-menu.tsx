/*
 * Builds menu entries from a list of targets, with the active worktree at the top. Choosing an
 * entry hands its worktree and repository ids to the caller, which does the opening.
 */
import { Folder, GitBranch } from 'lucide-react'
import { DropdownMenuItem, DropdownMenuLabel } from '#ui/components/menus/dropdown-menu.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './terminals.module.css'
import type { NewTerminalTarget } from './task-terminals.ts'

interface NewTerminalMenuProps {
  targets: readonly NewTerminalTarget[]
  /** The worktree that is listed first. */
  activeWorktreeId: string | undefined
  onSelect: (worktreeId: string, repoId: string) => void
}

/** The entries for a dropdown menu that opens a new terminal. */
export function NewTerminalMenu({ targets, activeWorktreeId, onSelect }: NewTerminalMenuProps) {
  const t = useTranslation()
  // With no active worktree no id matches, and the list keeps the order it came in.
  const isActive = ({ worktreeId }: NewTerminalTarget) => worktreeId === activeWorktreeId
  // Sorts a copy, since the targets are read-only. Equal entries keep their order: with w2 active,
  // w1, w2, w3 becomes w2, w1, w3.
  const ordered = targets.toSorted((one, other) => Number(isActive(other)) - Number(isActive(one)))
  // Repository names appear only when they tell entries apart. Two worktrees of one repository
  // plus a folder give a set of size 1, so no names.
  const showsRepositories = new Set(targets.filter(({ isFolder }) => !isFolder).map(({ repoId }) => repoId)).size > 1
  return (
    <>
      <DropdownMenuLabel>{t('terminal.newTerminalIn')}</DropdownMenuLabel>
      {ordered.map(({ worktreeId, repoId, label, repoName, isFolder }) => (
        <DropdownMenuItem key={worktreeId} onSelect={() => onSelect(worktreeId, repoId)}>
          {isFolder ? <Folder aria-hidden /> : <GitBranch aria-hidden />}
          <span className={styles.target}>{label}</span>
          {showsRepositories && !isFolder && <span className={styles.repository}>{repoName}</span>}
        </DropdownMenuItem>
      ))}
    </>
  )
}
