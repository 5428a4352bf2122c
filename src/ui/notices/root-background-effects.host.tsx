/*
 * Offers the notice effects to the main window as a host slot, with their module behind a dynamic
 * import.
 */
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'

const RootBackgroundEffects = trackLazyResidency(() => import('./root-background-effects.tsx'), 'RootBackgroundEffects')

export default { windows: ['main'], gates: 'inside', Component: RootBackgroundEffects } satisfies HostSlot
