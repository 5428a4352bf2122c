/*
 * Shows which branches stand in the way of the stored branch prefix. The prefix comes from the app
 * setting and drives the query to the backend, while the repository list only turns the ids in the
 * answer into display names. Matches appear as one paragraph per repository.
 */
import { useQuery } from '@tanstack/react-query'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import { settings } from '#contract/settings/values.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import styles from '../repositories.module.css'

/** The repositories in which a branch keeps the prefix for all of them from being used. */
export function PrefixConflicts() {
  const t = useTranslation()
  const { app } = useBackendClient()
  const { value } = useAppSetting(settings['tasks.branch-prefix'].key)
  const prefix = typeof value === 'string' ? value : ''
  const { data: repos = [] } = useRepositoryList()
  // The prefix is part of the key, so a changed prefix gets its own answer and not the matches of
  // the old one.
  const { data: matches = [] } = useQuery({
    queryKey: ['branchPrefixMatches', prefix],
    queryFn: () => app.checkBranchPrefix(prefix),
    enabled: prefix !== '',
  })
  // A query that is loading or has failed also leaves `matches` empty, so neither shows anything
  // here.
  if (prefix === '' || matches.length === 0) return null
  const names = repoDisplayNames(repos)
  return (
    <div role="status">
      {matches.map(({ repoId, branch }) => (
        <p key={repoId} className={styles.problem}>
          {t('settings.branchPrefix.inWay', { branch, repository: names.get(repoId) ?? repoId })}
        </p>
      ))}
    </div>
  )
}
