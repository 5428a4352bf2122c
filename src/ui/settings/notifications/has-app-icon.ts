import { getHostBridge } from '#ui/foundation/host-bridge.ts'

/** The badge on the app's icon follows this computer's settings, which a window of another machine doesn't change. */
export const hasAppIcon = (): boolean => getHostBridge()?.bindingKind !== 'remote'
