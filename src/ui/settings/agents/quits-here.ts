import { getHostBridge } from '#ui/foundation/host-bridge.ts'

/** Somebody quits the program that the agents would end with. The server of another machine is told so each time. */
export const quitsHere = (): boolean => getHostBridge()?.bindingKind !== 'remote'
