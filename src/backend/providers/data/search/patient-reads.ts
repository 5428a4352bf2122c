import { wait } from '#common/async/wait.ts'
import { emptyRowPage, type RowPage } from '../backend/row-pages.ts'
import type { Slot, SlotPosition } from './slot-pages.ts'

/** How long a page waits for a slow host when another one has answered. Its next page doesn't wait again. */
export const pagePatienceMs = 2000

/** Lets the pages of a list go without the hosts that hang. What these answer later comes with the next page. */
export function createPatientReads<Row>() {
  const late = new Map<string, { reading: Promise<RowPage<Row>>; isCurrent: () => boolean }>()

  return {
    /** The list is read anew: what its last reading left behind is too old for it. */
    reset: (): void => late.clear(),

    forPage(isCurrent: () => boolean) {
      const answered = Promise.withResolvers<void>()
      const over = Promise.all([wait(pagePatienceMs), answered.promise]).then(() => undefined)

      return async (
        { slot }: Slot,
        { page, cursor }: SlotPosition,
        load: () => Promise<RowPage<Row>>,
      ): Promise<RowPage<Row>> => {
        const key = JSON.stringify([slot, page, cursor])
        const known = late.get(key)
        late.delete(key)
        const isLate = known?.isCurrent() === true
        const reading = isLate ? known.reading : load()
        const answer = await Promise.race([reading, isLate ? answered.promise : over])
        answered.resolve()
        if (answer) return answer
        late.set(key, { reading, isCurrent })
        return { ...emptyRowPage(page), isRetried: true, hasMore: true }
      }
    },
  }
}
