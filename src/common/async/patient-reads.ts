import { wait } from './wait.ts'

/** How long a page waits for a slow host when another one has answered. Its next page doesn't wait again. */
export const pagePatienceMs = 2000

/** Lets the pages of a list go without the hosts that hang. What these answer later comes with the next page. */
export function createPatientReads<Answer extends object>() {
  const late = new Map<string, { reading: Promise<Answer>; isCurrent: () => boolean }>()

  return {
    /** The list is read anew: what its last reading left behind is too old for it. */
    reset: (): void => late.clear(),

    /** The function that it gives reads one host's part of the page. Without an answer, the next page asks for it again. */
    forPage(isCurrent: () => boolean) {
      const answered = Promise.withResolvers<void>()
      const over = Promise.all([wait(pagePatienceMs), answered.promise]).then(() => undefined)

      return async (key: string, load: () => Promise<Answer>): Promise<Answer | undefined> => {
        const known = late.get(key)
        late.delete(key)
        const isLate = known?.isCurrent() === true
        const reading = isLate ? known.reading : load()
        const answer = await Promise.race([reading, isLate ? answered.promise : over])
        answered.resolve()
        if (answer) return answer
        late.set(key, { reading, isCurrent })
      }
    },
  }
}
