/*
 * Asks the person to trust a repository, and lets the worktrees be read again once that is done.
 * The button starts `trust`, whose `state` drives both the button's spinner and the failure text.
 * The callback given to the trust hook invalidates the cached worktree list, so queries that are
 * in use fetch it anew.
 */
import { useQueryClient } from '@tanstack/react-query'
import { ShieldQuestion } from 'lucide-react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTrustResourceFolders } from '#ui/changes/trust/use-trust-resource-folders.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import detailStyles from '../detail/detail.module.css'

interface RepositoryTrustNoticeProps {
  repo: { id: string; name: string; path: string }
  /** What the refused read said. */
  error: Error | null
}

/** Stands in place of what git would have to be asked for. */
export function RepositoryTrustNotice({ repo, error }: RepositoryTrustNoticeProps) {
  const t = useTranslation()
  const queryClient = useQueryClient()
  // Trust is asked for by the repository's id, but its worktrees are cached under its path, so
  // both must belong to the same repository.
  const { trust, state } = useTrustResourceFolders([{ kind: 'repo', id: repo.id }], () =>
    queryClient.invalidateQueries({ queryKey: queryKeys.gitWorktrees(repo.path) }),
  )
  // `error` may be there from the start, as the refused read leaves it. It is shown only after an
  // attempt to trust has failed.
  return (
    <div className={mergeClassNames(detailStyles.notice, detailStyles.question)}>
      <ShieldQuestion aria-hidden />
      <h2>{t('taskDetail.worktree.untrusted', { name: repo.name })}</h2>
      <p>{t('repo.trust.refusedOne', { name: repo.name })}</p>
      {state === 'failed' && <p role="alert">{error?.message ?? t('repo.trust.failed')}</p>}
      <Button variant="primary" size="sm" loading={state === 'trusting'} onClick={trust}>
        {t('repo.trust.action')}
      </Button>
    </div>
  )
}
