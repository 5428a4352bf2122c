/*
 * Draws one branch of the clean-up list with its checkbox, the reasons why it looks finished and
 * the places where it exists. The row itself asks whether the base already has the branch's work,
 * and a yes adds a badge and removes the conflict check. That check is offered only for a local
 * branch that is neither merged nor landed, and it runs when its button is pressed.
 */
import { useQuery } from '@tanstack/react-query'
import { GitBranch } from 'lucide-react'
import { memo, useState } from 'react'
import { Checkbox } from '#ui/components/inputs/checkbox.tsx'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { branchEvidence, evidenceText, type BranchRow as Row } from './branches.ts'
import styles from './cleanup.module.css'
import { branchLandedQuery } from './use-inventory.ts'

interface BranchRowProps {
  repoId: string
  row: Row
  base: string | null
  picked: boolean
  /**
   * Gets the repository and the name as arguments, so one unchanging function can serve all rows
   * and `memo` can skip those whose props stayed the same.
   */
  onPick: (repoId: string, name: string) => void
}

/** A branch without a worktree that looks finished. */
export const BranchRow = memo(function BranchRow({ repoId, row, base, picked, onPick }: BranchRowProps) {
  const t = useTranslation()
  const { git } = useBackendClient()
  const { name, local, remotes, merged } = row
  // Reads as not landed until an answer is there, and also if the check fails. The result takes
  // the place of `row.landed` when the evidence is worked out.
  const { data: landed = false } = useQuery(branchLandedQuery(git, repoId, row))
  // A branch that is local and on `origin` lists the local one first, then `origin`.
  const places = [...(local ? [t('settings.branches.local')] : []), ...remotes.map(({ remote }) => remote ?? '')]
  return (
    <li className={styles.row} data-picked={picked}>
      <Checkbox
        aria-label={t('settings.repositories.selectRow', { name })}
        checked={picked}
        onCheckedChange={() => onPick(repoId, name)}
      />
      <div className={styles.words}>
        <TruncationTooltip content={name}>
          <span className={styles.title}>
            <GitBranch aria-hidden className={iconClass('sm')} />
            {name}
          </span>
        </TruncationTooltip>
        <div className={styles.badges}>
          {branchEvidence({ ...row, landed }, base).map((evidence) => (
            <Badge key={evidence.kind} size="compact">
              {evidenceText(t, evidence)}
            </Badge>
          ))}
          <span className={styles.idle}>{places.join(', ')}</span>
          {local && !merged && !landed && <BranchConflicts repoId={repoId} branch={name} />}
        </div>
      </div>
    </li>
  )
})

/** Whether the rest of a branch could still be merged, found out when somebody asks. */
function BranchConflicts({ repoId, branch }: { repoId: string; branch: string }) {
  const t = useTranslation()
  const { git } = useBackendClient()
  // Held by this row alone, so a row that is removed and drawn again shows the button anew.
  const [isAsked, ask] = useState(false)
  const { data: repos } = useRepositoryList()
  // The path is needed for the cache key only; the call itself goes by the id of the repository.
  const path = repos?.find(({ id }) => id === repoId)?.path
  // Stays off until somebody has asked and the path is known, so nothing is fetched under the
  // fallback key. An answer counts as fresh for a minute, and coming back to the window doesn't
  // repeat the check.
  const { data, error } = useQuery({
    queryKey: queryKeys.branchConflicts(path ?? '', branch),
    queryFn: () => git.checkBranchConflicts(repoId, branch),
    enabled: isAsked && path !== undefined,
    refetchOnWindowFocus: false,
    staleTime: 60_000,
  })
  if (!isAsked) {
    return (
      <Button size="xs" variant="ghost" onClick={() => ask(true)}>
        {t('settings.branches.checkConflicts')}
      </Button>
    )
  }
  // Data is looked at before the error, so an earlier answer stays visible if a later read fails.
  // Without data, an error tells a failed check from one still going.
  if (!data)
    return <span className={styles.idle}>{error ? t('settings.branches.checkFailed') : t('common.loading')}</span>
  return (
    <OptionalTooltip content={data.files.join('\n')}>
      <span data-tone={data.count > 0 ? 'danger' : 'success'} className={styles.badge}>
        {data.count > 0
          ? t('settings.branches.conflicts', { count: data.count, base: data.base })
          : t('settings.branches.noConflicts', { base: data.base })}
      </span>
    </OptionalTooltip>
  )
}
