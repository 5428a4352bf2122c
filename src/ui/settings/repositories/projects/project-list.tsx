/*
 * Lists the projects as buttons that open their page. The data comes from the same cached query as
 * the details page, so opening a project from here can use the list already loaded. Each state of
 * the query has its own early return, and the rows are reached only with at least one project.
 */
import { useQuery } from '@tanstack/react-query'
import { Boxes } from 'lucide-react'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { FailedRead } from '#ui/settings/frame/failed-read.tsx'
import type { RepositoriesView } from '../page-view.ts'
import styles from '../repositories.module.css'
import { projectsQuery } from './projects-query.ts'

export function ProjectList({ open }: { open: (view: RepositoriesView) => void }) {
  const t = useTranslation()
  const { data: projects, error, refetch } = useQuery(projectsQuery(useBackendClient()))
  // Tested before the data, so a failed refetch replaces even a list that was already shown. The
  // details page differs and keeps its old data.
  if (error) return <FailedRead error={error} retry={refetch} />
  if (!projects) return <LoadingStatus label={t('common.loading')} />
  // Has to follow the loading check, which rules out an undefined list.
  if (projects.length === 0) return <p className={styles.emptyList}>{t('settings.projects.empty')}</p>
  return (
    <ul aria-label={t('settings.projects.title')} className={styles.rows}>
      {projects.map(({ id, name, repos }) => (
        <li key={id} className={styles.row}>
          <button
            type="button"
            data-opens={`project ${id}`}
            className={styles.opener}
            onClick={() => open({ kind: 'project', id })}
          >
            <Boxes aria-hidden className={iconClass('md')} />
            <span className={styles.name}>{name}</span>
            <span className={styles.path}>{t('settings.projects.repositories', { count: repos.length })}</span>
          </button>
        </li>
      ))}
    </ul>
  )
}
