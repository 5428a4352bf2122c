import { hostname } from 'node:os'
import { z } from 'zod'
import { once } from '#common/collections/once.ts'
import { parseJson } from '#common/json/read.ts'
import { isRecent } from '#common/schedules/recent.ts'
import { checkProcessLiveness, readOwnIdentity } from './identity.ts'
import { isPidTaken } from './is-pid-taken.ts'
import { ownPidNamespace } from './process-table.ts'
import { sleep } from './sleep.ts'

const ownerSchema = z.object({
  pid: z.int().positive(),
  /** Empty where it is not known. */
  startIdentity: z.string().default(''),
  system: z.string().optional(),
})

/** The process that works on something where others may work too, as its lock or journal names it. */
export type WorkOwner = z.infer<typeof ownerSchema>

/** Where process ids count: another container or machine may work in the same folder, and has ids of its own. */
const ownSystem = once(() => `${process.platform} ${hostname()} ${ownPidNamespace()}`)

export async function describeOwnWork(): Promise<WorkOwner> {
  const identity = (await readOwnIdentity()) ?? { pid: process.pid, startIdentity: '' }
  return { ...identity, system: ownSystem() }
}

export const parseWorkOwner = (text: string): WorkOwner | undefined => ownerSchema.safeParse(parseJson(text)).data

/** Its process can't be looked up here. It shows that it lives by a sign: the time of a file that it renews. */
export const isElsewhere = ({ system = ownSystem() }: WorkOwner): boolean => system !== ownSystem()

/** Whether the process has ended, or its id belongs to another one by now. A doubt counts for the owner. */
export const hasEnded = async (owner: WorkOwner): Promise<boolean> =>
  owner.startIdentity ? (await checkProcessLiveness(owner)).liveness === 'dead' : !isPidTaken(owner.pid)

export const signRenewalMs = 3000
const longestSilenceMs = 20_000
const lookPauseMs = 200

/**
 * Whether a sign was not renewed for long. One looks old, too, when the machine has slept, or its clock was set: then its owner
 * has time for the next.
 */
export function createSilenceCheck({ now, awakeMs }: { now: () => number; awakeMs: () => number }) {
  const readLead = () => now() - awakeMs()
  let lead = readLead()
  let jumpedAt = -Infinity
  return (sign: number | undefined): boolean => {
    if (Math.abs(readLead() - lead) > signRenewalMs) [lead, jumpedAt] = [readLead(), awakeMs()]
    const hadTime = awakeMs() - jumpedAt >= 2 * signRenewalMs
    return sign !== undefined && hadTime && !isRecent(sign, longestSilenceMs, now())
  }
}

export const isSilent = createSilenceCheck({ now: () => Date.now(), awakeMs: () => performance.now() })

/**
 * A container that has restarted counts its processes anew: whether somebody still works elsewhere shows in a while. Ends with
 * the next sign, the silence, or the work.
 */
export async function awaitSign(readSign: () => Promise<number | undefined>): Promise<void> {
  const seen = await readSign()
  while (seen !== undefined && !isSilent(seen) && (await readSign()) === seen) await sleep(lookPauseMs)
}
