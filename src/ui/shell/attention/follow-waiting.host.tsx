/*
 * Registers the main window's follower of waiting work, whose module is loaded lazily through
 * `trackLazyResidency`.
 */
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'

const FollowWaiting = trackLazyResidency(() => import('./follow-waiting.tsx'), 'FollowWaiting')

export default { windows: ['main'], gates: 'inside', Component: FollowWaiting } satisfies HostSlot
