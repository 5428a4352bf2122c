import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'
import { addProgramOutput, clearProgramOutput } from './program-output.ts'

export default (() => ({
  'agent-install-started': ({ adapterId }) => clearProgramOutput(adapterId),
  'agent-install-output': ({ adapterId, chunk }) => addProgramOutput(adapterId, chunk),
})) satisfies EventSlot
