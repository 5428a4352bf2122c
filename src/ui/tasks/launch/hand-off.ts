import { isRecord, parseJson, recordOf } from '#common/json/read.ts'
import type { LauncherHandOff } from '#contract/desktop-channels/launcher.ts'
import type { NewTaskSeed } from '#ui/work/composer/staged-resources.ts'
import type { PreparedLaunch } from './use-start-launch.ts'

/** From the launcher window, which closes, to a main window, which launches the task. */
export const toHandOff = ({
  request,
  taskName,
  retry: { seed },
}: PreparedLaunch & { retry: { seed: NewTaskSeed } }): LauncherHandOff => ({
  taskId: request.taskId,
  launch: JSON.stringify({ request, taskName, seed }),
})

/** Nothing for a task that was launched already, and for what another version has written. */
export function parseHandOff({ taskId, launch = '' }: LauncherHandOff): PreparedLaunch | undefined {
  const { request, taskName, seed } = recordOf(parseJson(launch)) ?? {}
  if (!isRecord(request) || request.taskId !== taskId || !isRecord(request.launch) || !isRecord(seed)) return undefined
  const lists = [request.repos, request.pendingClones, request.folders, request.pasteRecords ?? []]
  if (typeof taskName !== 'string' || !lists.every(Array.isArray)) return undefined
  return {
    request: request as unknown as PreparedLaunch['request'],
    taskName,
    retry: { kind: 'launcher', seed: seed as NewTaskSeed },
  }
}
