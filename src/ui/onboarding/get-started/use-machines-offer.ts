import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useSavedConnections } from '#ui/work/machines/reads.ts'
import { getRemoteBridge } from '#ui/work/machines/remote-member.ts'

/** Whether the window could work on another computer than it does; undefined until that is known. */
export function useMachinesOffer(): boolean | undefined {
  const showsHost = getHostBridge()?.bindingKind === 'remote'
  const { data: saved, isPending } = useSavedConnections(!showsHost)
  if (showsHost) return true
  if (!getRemoteBridge()?.getSaved) return false
  return isPending ? undefined : saved !== undefined && saved.length > 0
}
