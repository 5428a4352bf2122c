/*
 * Draws a dropdown of a task's worktrees whose button names the one shown. The parts of that name
 * are worked out once and used twice: joined as the accessible label, and as separate spans to
 * look at. A choice is handed to the caller by resource id, and nothing is kept here.
 */
import { ChevronDown } from 'lucide-react'
import { SimpleDropdownPicker } from '#ui/components/menus/simple-dropdown-picker.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ChangesWorktree } from '../data/changes-worktree.ts'
import styles from './overlay.module.css'

interface WorktreePickerProps {
  worktree: ChangesWorktree
  worktrees: readonly ChangesWorktree[]
  onWorktree: (resourceId: string) => void
}

/** Says which of a task's worktrees is shown, and leads to the others. */
export function WorktreePicker({ worktree, worktrees, onWorktree }: WorktreePickerProps) {
  const t = useTranslation()
  const { resourceId, branch, repoName } = worktree
  // A task's branches mostly have the same name in each repository.
  const hasSeveralRepos = worktrees.some((other) => other.repoName !== repoName)
  // A worktree without a branch goes by its repository alone. Otherwise the repository is added if
  // another worktree has a different one: "login" in shop and till gives "login · shop", in shop
  // alone "login". The parts serve as React keys, and the dot keeps them apart when branch and
  // repository have the same name.
  const names = branch === null ? [repoName] : hasSeveralRepos ? [branch, `· ${repoName}`] : [branch]
  return (
    <SimpleDropdownPicker
      label={t('changesOverlay.worktreeLabel')}
      items={worktrees.map((each) => ({
        value: each.resourceId,
        name: each.branch ?? each.repoName,
        description: each.repoName,
      }))}
      value={resourceId}
      onValueChange={onWorktree}
    >
      <Button
        variant="ghost"
        size="xs"
        aria-label={`${t('changesOverlay.worktreeLabel')}: ${names.join(' ')}`}
        className={styles.worktree}
      >
        {names.map((name) => (
          <span key={name}>{name}</span>
        ))}
        <ChevronDown aria-hidden />
      </Button>
    </SimpleDropdownPicker>
  )
}
