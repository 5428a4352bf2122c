import { wait } from '#common/async/wait.ts'

/** How long a late answer stays for further readings. Shorter, two hosts that hang could keep a list reading for ever. */
const keptMs = 120_000

/** `standIn` answers for a host that hangs. It gets the reading, which goes on. */
export type PatientRead<Answer> = (
  key: string,
  load: () => Promise<Answer>,
  standIn: (reading: Promise<Answer>) => Answer | Promise<Answer>,
) => Promise<Answer>

interface LateRead<Answer> {
  reading: Promise<Answer>
  isCurrent: () => boolean
}

/**
 * Lets a list go without the hosts that hang: it waits for them only so long once another has answered. What they answer
 * later is there for its next reading, which doesn't wait again.
 */
export function createPatientReads<Answer>({ patienceMs }: { patienceMs: number }) {
  const late = new Map<string, LateRead<Answer>>()

  function keep(key: string, read: LateRead<Answer>): void {
    late.set(key, read)
    const forget = () => {
      if (late.get(key) === read) late.delete(key)
    }
    const forgetSoon = () => void setTimeout(forget, keptMs).unref()
    read.reading.then(forgetSoon, forgetSoon)
  }

  /** For one reading of the list. `force`: it takes no answer to an earlier question. */
  return function startReading({
    isCurrent,
    force,
  }: {
    isCurrent: () => boolean
    force: boolean
  }): PatientRead<Answer> {
    const answered = Promise.withResolvers<void>()
    const over = Promise.all([wait(patienceMs), answered.promise]).then(() => undefined)

    return async (key, load, standIn) => {
      const known = force ? undefined : late.get(key)
      const isLate = known?.isCurrent() === true
      const reading = isLate ? known.reading : load()
      const answer = await Promise.race([reading, isLate ? answered.promise : over])
      answered.resolve()
      if (answer) return answer
      if (!isLate) keep(key, { reading, isCurrent })
      return standIn(reading)
    }
  }
}
