import { recordOf } from '#common/json/read.ts'
import { useAppSetting, useSetSetting } from '#ui/foundation/settings/app-settings.ts'

/** What goes with a task, beside the task itself. */
export interface CleanupChoices {
  deleteWorktrees: boolean
  deleteBranches: boolean
  deleteRemoteBranches: boolean
}

const storedChoices = (choices: Partial<CleanupChoices>): CleanupChoices => ({
  deleteWorktrees: Boolean(choices.deleteWorktrees),
  deleteBranches: Boolean(choices.deleteBranches),
  deleteRemoteBranches: Boolean(choices.deleteRemoteBranches),
})

function parseChoices(stored: unknown): CleanupChoices {
  const { deleteWorktrees, deleteBranches, deleteRemoteBranches } = recordOf(stored) ?? {}
  return {
    deleteWorktrees: deleteWorktrees === true,
    deleteBranches: deleteBranches === true,
    deleteRemoteBranches: deleteRemoteBranches === true,
  }
}

/** What the person chose last time. Without that, nothing is to be deleted. `value` is missing until it is known. */
export function useRememberedCleanupChoices(scope: string): {
  value: CleanupChoices | undefined
  remember: (choices: Partial<CleanupChoices>) => void
} {
  const key = `tasks.cleanup.${scope}`
  const { loaded, value } = useAppSetting(key)
  const { mutate } = useSetSetting()
  return {
    value: loaded ? parseChoices(value) : undefined,
    remember: (choices) => mutate({ key, value: JSON.stringify(storedChoices(choices)) }),
  }
}
