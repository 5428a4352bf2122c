/*
 * Carries install events into the page's stores of output and failures, keyed by adapter id.
 */
import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'
import { addProgramOutput, clearProgramOutput, setInstallFailure } from './program-output.ts'

export default (() => ({
  'agent-install-started': ({ adapterId }) => {
    clearProgramOutput(adapterId)
    setInstallFailure(adapterId, undefined)
  },
  'agent-install-failed': ({ adapterId, message, cancelled }) => {
    // After a cancelled install the failure stays as the start event left it: undefined.
    if (!cancelled) setInstallFailure(adapterId, message)
  },
  'agent-install-output': ({ adapterId, chunk }) => addProgramOutput(adapterId, chunk),
})) satisfies EventSlot
