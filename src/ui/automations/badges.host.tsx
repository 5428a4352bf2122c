/*
 * Offers CountedRuns to the main window, with its module brought in by a dynamic import.
 */
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'

const CountedRuns = trackLazyResidency(() => import('./runs/counted-runs.tsx'), 'CountedRuns')

export default { windows: ['main'], gates: 'inside', Component: CountedRuns } satisfies HostSlot
