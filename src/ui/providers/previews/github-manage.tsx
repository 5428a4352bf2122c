/*
 * Draws the controls that change a GitHub issue or pull request from where it is shown. Both
 * components hand their row and the GitHub provider to the functions in github-actions, which
 * decide what may be written, and render nothing when no action or target comes back. Nothing is
 * written here: choosing an action or pressing the button opens a dialog with the prepared
 * request, and passes the pressed button along as its opener.
 */
import { CircleCheck, CircleDot, Settings2, Trash2 } from 'lucide-react'
import { useRef, type MouseEvent } from 'react'
import type { ProviderIssueRow, ProviderPullRequestRow } from '#common/providers/rows.ts'
import { openIssueDialog, openPullRequestDialog } from '../dialogs/open-dialogs.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SectionedDropdownMenu } from '#ui/work/menus/drawing/sectioned-menus.tsx'
import type { MenuEntry } from '#ui/work/menus/menu-section.ts'
import { useGitHubProvider } from '../data/connections/connection-choice.ts'
import { githubIssueActions, githubPullRequestManageTarget } from './github-actions.ts'
import styles from './previews.module.css'

/**
 * Looked up by the action of each request, so an action that `githubIssueActions` can answer with
 * needs its entry here.
 */
const actionLooks = {
  close: { label: 'githubIssues.close', icon: CircleCheck },
  reopen: { label: 'githubIssues.reopen', icon: CircleDot },
  delete: { label: 'githubIssues.delete', icon: Trash2 },
} as const

/** Closes, reopens or deletes an issue on GitHub. Absent where that can't be done. */
export function GitHubIssueMenu({ entry }: { entry: ProviderIssueRow }) {
  const t = useTranslation()
  const button = useRef<HTMLButtonElement>(null)
  // Two entries at most: an open issue gives close and delete, a closed one reopen and delete. The
  // hooks have to run before the return below, so that their order is the same in each render.
  const actions = githubIssueActions(entry, useGitHubProvider())
  if (actions.length === 0) return null
  const items = actions.map((request): MenuEntry => {
    const { label, icon } = actionLooks[request.action]
    return {
      id: `github-issue-${request.action}`,
      type: 'action',
      label: t(label),
      icon,
      handsOffFocus: true,
      // The ref is read on selection and not during render, when the button may not be mounted
      // yet.
      onSelect: () => openIssueDialog({ ...request, opener: button.current }),
      ...(request.action === 'delete' && { variant: 'destructive' }),
    }
  })
  return (
    <SectionedDropdownMenu
      align="end"
      sections={[{ id: 'github-issue', items }]}
      trigger={
        <IconButton ref={button} size="xs" label={t('githubIssues.manage')}>
          <Settings2 aria-hidden />
        </IconButton>
      }
    />
  )
}

/** Edits, closes or merges a pull request on GitHub. Absent where that can't be done. */
export function GitHubPullRequestButton({ entry, hasText }: { entry: ProviderPullRequestRow; hasText?: boolean }) {
  const t = useTranslation()
  const target = githubPullRequestManageTarget(entry, useGitHubProvider())
  const { headSha: visibleHeadSha, baseBranch: visibleBaseRef } = entry.pullRequest
  // The dialog is given the head commit and base branch that the row showed, so a row that lacks
  // either offers no button even where a target exists.
  if (!target || !visibleHeadSha || !visibleBaseRef) return null
  const label = t('githubPullRequests.manage')
  // `currentTarget` is the button itself, also when the click lands on the icon within it.
  const manage = ({ currentTarget: opener }: MouseEvent<HTMLButtonElement>) =>
    openPullRequestDialog({ kind: 'manage', target, visibleHeadSha, visibleBaseRef, toMerge: false, opener })
  return hasText ? (
    <Button size="sm" className={styles.manage} onClick={manage}>
      <Settings2 aria-hidden />
      {label}
    </Button>
  ) : (
    <IconButton size="xs" label={label} onClick={manage}>
      <Settings2 aria-hidden />
    </IconButton>
  )
}
