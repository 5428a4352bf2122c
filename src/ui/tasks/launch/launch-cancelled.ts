import { pendingLaunchStore } from './pending-launches.ts'

/** The person has cancelled the launch, which is no failure. */
export class LaunchCancelledError extends Error {
  override readonly name = 'AbortError'
}

/** Between two steps of a launch. */
export function stopIfCancelled(taskId: string): void {
  if (pendingLaunchStore.isCancelled(taskId)) throw new LaunchCancelledError('The launch was cancelled.')
}
