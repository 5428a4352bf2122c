/*
 * Connects the generic candidate list to the merge target of one branch. The candidates come from
 * the repository, the marked row from the target in force, and a pick or a reset goes to the
 * setter of `useSetMergeTarget`.
 */
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useBaseCandidates } from '#ui/work/git/sync-reads.ts'
import { BaseCandidateList, RefreshBranchesButton } from '#ui/work/git/base-candidates.tsx'
import { useMergeTargetState, useSetMergeTarget } from './merge-target-change.ts'

interface MergeTargetPickerProps {
  repoPath: string
  branch: string
  onDone: () => void
}

/** Where a branch is meant to land. Only branches of a remote can be saved as that. */
export function MergeTargetPicker({ repoPath, branch, onDone }: MergeTargetPickerProps) {
  const t = useTranslation()
  const candidates = useBaseCandidates(repoPath)
  const mergeTarget = useMergeTargetState(repoPath, branch)
  // The setter returns nothing to wait for. A failure shows as a toast and the outcome is left in
  // the shared change value, so neither depends on this picker staying open.
  const setMergeTarget = useSetMergeTarget(repoPath, branch)
  return (
    <BaseCandidateList
      autoFocus
      candidates={candidates.data ?? []}
      mergeTarget={mergeTarget}
      allowLocal={false}
      selectedRef={mergeTarget?.effective}
      loading={candidates.isPending}
      error={candidates.error?.message}
      ariaLabel={t('mergeTarget.pickerTitle')}
      emptyLabel={t('mergeTarget.noCandidates')}
      searchAccessory={<RefreshBranchesButton repoPath={repoPath} />}
      onPick={setMergeTarget}
      onReset={() => setMergeTarget(null)}
      onAfterSelect={onDone}
    />
  )
}
