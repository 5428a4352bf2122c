import type { BranchInventoryEntry } from '#common/git/branch-inventory.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { branchRefusalText, mayLoseCommits, type BranchRow } from './branches.ts'

export interface BranchDeletion {
  repoId: string
  row: BranchRow
  /** With the local branch, the copies on remotes that go. */
  remotes: readonly BranchInventoryEntry[]
}

interface Failure {
  deletion: BranchDeletion
  /** As the person knows it: a remote one with its remote. */
  name: string
  isLocal: boolean
  error: unknown
}

/** Deletes branches one after another and tells what came of it. Answers what failed. */
export async function deleteBranches(
  t: Translator,
  git: Pick<BackendClient['git'], 'deleteLocalBranch' | 'deleteRemoteBranch'>,
  deletions: readonly BranchDeletion[],
  forceAll = false,
): Promise<Failure[]> {
  const failures: Failure[] = []
  let deleted = 0
  for (const deletion of deletions) {
    const { repoId, row, remotes } = deletion
    const { name, local, landed } = row
    const tasks = [
      // First: git calls a local branch merged while its remote has the commits.
      ...remotes.map(({ remote, sha }) => ({
        name: `${remote ?? ''}/${name}`,
        isLocal: false,
        run: () => git.deleteRemoteBranch(repoId, name, remote ?? '', sha ? { expected: sha } : {}),
      })),
      ...(local
        ? [
            {
              name,
              isLocal: true,
              // A landed branch goes only while it still is: work may have come since.
              run: () =>
                git.deleteLocalBranch(repoId, name, {
                  force: forceAll || landed,
                  ...(landed && { requireLanded: true }),
                  ...(local.sha && { expected: local.sha }),
                }),
            },
          ]
        : []),
    ]
    for (const { run, ...task } of tasks) {
      try {
        await run()
        deleted += 1
      } catch (error) {
        failures.push({ deletion, ...task, error })
      }
    }
  }
  if (deleted > 0) toast.success({ title: t('settings.branches.deleted', { count: deleted }) })
  if (failures.length === 0) return failures
  const forceable = failures.filter(({ isLocal, error }) => isLocal && mayLoseCommits(error))
  toast.error({
    title: t('settings.branches.deleteFailed'),
    message: failures.map(({ name, error }) => `${name}: ${branchRefusalText(t, error)}`).join('\n'),
    ...(forceable.length > 0 && {
      duration: Infinity,
      actions: [
        {
          label: t('settings.worktrees.forceDelete', { count: forceable.length }),
          emphasis: 'danger',
          effect: 'in-place',
          onClick: () =>
            void deleteBranches(
              t,
              git,
              forceable.map(({ deletion }) => ({ ...deletion, remotes: [] })),
              true,
            ),
        },
      ],
    }),
  })
  return failures
}
