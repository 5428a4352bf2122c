/*
 * Lets a person pick a branch's upstream from the remote branches, and shares the reading of
 * remotes with other components. The branch list, the remotes and the worktree's status are turned
 * into rows by `buildUpstreamCandidateRows` and drawn by `RefList`. A choice is written to git in
 * the background while the picker already reports that it is done.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { CloudUpload } from 'lucide-react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useBranchList } from './branch-reads.ts'
import { gitWriteOptions } from './git-writes.ts'
import { useWorktreeStatus } from './worktree-git-state.ts'
import { RefreshBranchesButton } from './base-candidates.tsx'
import { RefList } from './ref-list.tsx'
import { buildUpstreamCandidateRows, type UpstreamRow } from './ref-rows.ts'
import styles from './pickers.module.css'

interface UpstreamPickerProps {
  repoPath: string
  branch: string
  /** Opens the dialog that publishes the branch under a new name. */
  onPublish: () => void
  onDone: () => void
}

/**
 * The keys must cover each mark that `UpstreamRow` allows, so a new mark without a text is a type
 * error.
 */
const markKeys = {
  current: 'upstream.mark.current',
  'same-name': 'upstream.mark.sameName',
  'not-found': 'upstream.mark.notFound',
} as const satisfies Record<UpstreamRow['marks'][number], string>

/**
 * `useRemoteNames` and the picker use the same query key, so they share one cached answer. With an
 * empty path nothing is read and the data stays undefined.
 */
function useRemotes(repoPath: string) {
  const { git } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.gitRemotes(repoPath),
    queryFn: () => git.listRemotes(repoPath),
    enabled: repoPath !== '',
  })
}

/** The names of the repository's remotes; undefined until they are known. */
export const useRemoteNames = (repoPath: string): readonly string[] | undefined =>
  useRemotes(repoPath).data?.map(({ name }) => name)

/** Lets the person choose the remote branch that a branch is pushed to and pulled from. */
export function UpstreamPicker({ repoPath, branch, onPublish, onDone }: UpstreamPickerProps) {
  const t = useTranslation()
  const { git } = useBackendClient()
  const status = useWorktreeStatus(repoPath)
  const branches = useBranchList(repoPath)
  const remotes = useRemotes(repoPath)
  const { mutate } = useMutation({
    ...gitWriteOptions(repoPath, (upstream: string) => git.setUpstream(repoPath, branch, upstream)),
    // `RefList` calls `onDone` right after the choice, so the picker may be gone when the write
    // fails. An `onError` given to `useMutation` still runs then, unlike one given to `mutate`.
    onError: (err) => toast.error({ title: t('upstream.setFailed'), cause: err }),
  })
  // Null both before the status is read and when no upstream is set; no row is marked as current
  // then.
  const upstream = status?.upstream ?? null
  // Lists that haven't arrived count as empty. Until the remotes are known, no branch is marked or
  // moved up for having the same name. A missing upstream gets its row even without any branches,
  // and that row takes the place of the loading text.
  const rows = buildUpstreamCandidateRows(
    branches.data ?? [],
    remotes.data?.map(({ name }) => name) ?? [],
    branch,
    upstream,
    status?.upstreamMissing ?? false,
  )
  return (
    <RefList
      autoFocus
      items={rows.map(({ ref, marks, disabled }) => ({
        key: ref,
        searchText: ref,
        ref,
        marks: marks.map((mark) => t(markKeys[mark])),
        disabled,
        // Uses `mutate` because nobody awaits the result here; a rejected promise from
        // `mutateAsync` would go unhandled.
        onSelect: () => mutate(ref),
      }))}
      selected={upstream}
      loading={branches.isPending || remotes.isPending}
      error={(branches.error ?? remotes.error)?.message}
      searchLabel={t('sync.update.basePicker.search')}
      ariaLabel={t('upstream.set')}
      emptyLabel={t('upstream.none')}
      searchAccessory={<RefreshBranchesButton repoPath={repoPath} />}
      onAfterSelect={onDone}
      footer={
        <div className={styles.footer}>
          <Button
            variant="ghost"
            size="sm"
            onClick={() => {
              // The picker is finished with before the publishing dialog is asked for, so that the
              // two don't overlap.
              onDone()
              onPublish()
            }}
          >
            <CloudUpload aria-hidden />
            {t('worktreeTab.sync.publishChoose')}
          </Button>
        </div>
      }
    />
  )
}
