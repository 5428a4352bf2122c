import type { LaunchTaskInput, LaunchTaskResult } from '#common/tasks/launch.ts'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { createId } from '#ui/session/composer/attachments/composer-attachment.ts'
import type { LaunchDeps } from '#ui/work/launch/launch-deps.ts'
import { isFoundLaunchKept } from './launch-progress.ts'
import { launchTaskWithRetry } from '#ui/work/launch/launch-task.ts'
import { lookForTask } from '#ui/work/launch/look-for-task.ts'

/** Tasks whose launches got no answer through all attempts, by what was asked for. */
const unsureTaskIds = new Map<string, string>()

/**
 * Launches a task. After a lost answer, whoever asks for the same again gets the task that is there by now, and no second
 * one; there is no `result` then. `key` says what is the same.
 */
export async function launchOnce(
  deps: Pick<LaunchDeps, 'app' | 'queryClient' | 'sleep'>,
  key: string,
  input: Omit<LaunchTaskInput, 'taskId'>,
): Promise<{ taskId: string; result: LaunchTaskResult | undefined }> {
  const unsureId = unsureTaskIds.get(key)
  const taskId = unsureId ?? createId()
  const presence = unsureId ? await lookForTask(deps.app, unsureId) : 'missing'
  if (presence === 'unknown') throw new ConnectionLostError()
  unsureTaskIds.delete(key)
  try {
    const result = presence === 'missing' ? await launchTaskWithRetry(deps, { ...input, taskId }) : undefined
    if (result || (await isFoundLaunchKept(deps.queryClient, taskId))) return { taskId, result }
  } catch (err) {
    if (err instanceof ConnectionLostError) unsureTaskIds.set(key, taskId)
    throw err
  }
  throw new Error(translate('actions.error.noPlace'))
}
