import { createPatientReads } from '#common/async/patient-reads.ts'
import { emptyRowPage, type RowPage } from '../backend/row-pages.ts'
import type { Slot, SlotPosition } from './slot-pages.ts'

/**
 * Reads slots without waiting for slow hosts. Their slots give an empty page, and are read again at the same position.
 */
export function createPatientSlotReads<Row>() {
  const reads = createPatientReads<RowPage<Row>>()

  return {
    reset: reads.reset,
    forPage(isCurrent: () => boolean) {
      const patiently = reads.forPage(isCurrent)
      return async ({ slot }: Slot, { page, cursor }: SlotPosition, load: () => Promise<RowPage<Row>>) =>
        (await patiently(JSON.stringify([slot, page, cursor]), load)) ?? {
          ...emptyRowPage<Row>(page),
          isRetried: true,
          hasMore: true,
        }
    },
  }
}
