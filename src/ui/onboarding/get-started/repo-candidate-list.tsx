/*
 * Renders candidate folders as a list of labelled checkboxes and holds no selection itself. The
 * ticks come in as a set of paths, and a change goes out through the callback with the row's path,
 * so paths have to be unique: they are also the React keys.
 */
import { Folder, FolderGit2 } from 'lucide-react'
import type { OnboardingCandidate } from '#common/onboarding/candidates.ts'
import { Checkbox } from '#ui/components/inputs/checkbox.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { shortenHome } from '#ui/foundation/home-folder.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { formatRelativeTimeShort } from '#ui/shell/hooks/relative-age.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import styles from './get-started.module.css'

interface RepoCandidateListProps {
  rows: readonly OnboardingCandidate[]
  /** The paths that are ticked. */
  checked: ReadonlySet<string>
  home: string | undefined
  /**
   * Gets a plain boolean: a checkbox state other than `true`, such as indeterminate, is passed on
   * as false.
   */
  onCheck: (path: string, isChecked: boolean) => void
}

export function RepoCandidateList({ rows, checked, home, onCheck }: RepoCandidateListProps) {
  const t = useTranslation()
  const now = useNow()
  return (
    <ul aria-label={t('onboarding.guided.repos.label')} className={styles.rows}>
      {rows.map(({ path, name, kind, lastActiveAt }) => {
        const Icon = kind === 'repo' ? FolderGit2 : Folder
        // Cuts the name off the end, then one trailing separator of either kind: `/srv/code/app`
        // with the name `app` becomes `/srv/code/`, then `/srv/code`. The name must be the path's
        // last part and not empty.
        const parent = shortenHome(path.slice(0, -name.length).replace(/[\\/]$/, ''), home)
        return (
          <li key={path}>
            <label className={styles.row}>
              <Checkbox checked={checked.has(path)} onCheckedChange={(on) => onCheck(path, on === true)} />
              <Icon aria-hidden />
              <TruncationTooltip content={name}>
                <span className={styles.name}>{name}</span>
              </TruncationTooltip>
              <small title={path} className={styles.place}>
                {kind === 'repo' ? parent : `${parent} · ${t('onboarding.guided.repos.plainFolder')}`}
              </small>
              {lastActiveAt !== null && (
                <small className={styles.age}>{formatRelativeTimeShort(t, lastActiveAt, now)}</small>
              )}
            </label>
          </li>
        )
      })}
    </ul>
  )
}
