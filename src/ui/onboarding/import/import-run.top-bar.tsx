/*
 * Registers the import chip for the end side of the top bar, its label shed from stage 2 on.
 */
import type { TopBarSlot } from '#ui/foundation/slots/slots.ts'
import { ImportRunStatus } from './import-run-status.tsx'

const ImportRunSlot = () => <ImportRunStatus labelShedAt={2} />

export default { side: 'end', order: 15, Component: ImportRunSlot } satisfies TopBarSlot
