import { hostname } from 'node:os'
import { z } from 'zod'
import { LruMap } from '#common/collections/lru-map.ts'
import { once } from '#common/collections/once.ts'
import { parseJson } from '#common/json/read.ts'
import { isRecent } from '#common/schedules/recent.ts'
import { checkProcessLiveness, readOwnIdentity } from './identity.ts'
import { isPidTaken } from './is-pid-taken.ts'
import { ownPidNamespace } from './process-table.ts'
import { sleep } from './sleep.ts'

const ownerSchema = z.object({
  pid: z.int().positive(),
  /** When the process started, as in `ProcessIdentity`; empty where it is not known. */
  startIdentity: z.string().default(''),
  system: z.string().optional(),
})

/**
 * The process that works on something, as its lock file or journal names it. Others may work on the same at the same
 * time.
 */
export type WorkOwner = z.infer<typeof ownerSchema>

/**
 * Names the system in which our process ids count: another container or machine may work in the same folder, and has
 * ids of its own.
 */
const ownSystem = once(() => `${process.platform} ${hostname()} ${ownPidNamespace()}`)

export async function describeOwnWork(): Promise<WorkOwner> {
  const identity = (await readOwnIdentity()) ?? { pid: process.pid, startIdentity: '' }
  return { ...identity, system: ownSystem() }
}

export const parseWorkOwner = (text: string): WorkOwner | undefined => ownerSchema.safeParse(parseJson(text)).data

/**
 * Whether an owner runs on another system, so that its process can't be looked up here. Such an owner shows that it
 * lives by a sign: it renews the time of a file.
 */
export const isElsewhere = ({ system = ownSystem() }: WorkOwner): boolean => system !== ownSystem()

/**
 * Whether the owner's process has ended, or its id belongs to another process by now. While that is in doubt, it counts
 * as running.
 */
export const hasEnded = async (owner: WorkOwner): Promise<boolean> =>
  owner.startIdentity ? (await checkProcessLiveness(owner)).liveness === 'dead' : !isPidTaken(owner.pid)

export const signRenewalMs = 3000
const longestSilenceMs = 20_000
const lookPauseMs = 200
const maxOldSigns = 1000

/**
 * Makes a test for an owner on another system: whether its sign is too old for it to be alive. A sign also looks old
 * after the machine has slept, when a clock was set, or when the owner's clock differs; so the owner always gets time to
 * renew it.
 */
export function createSilenceCheck({ now, awakeMs }: { now: () => number; awakeMs: () => number }) {
  /** When each of them looked old for the first time. */
  const firstLooks = new LruMap<number, number>(maxOldSigns)
  return (sign: number | undefined): boolean => {
    if (sign === undefined || isRecent(sign, longestSilenceMs, now())) return false
    const firstLook = firstLooks.get(sign) ?? awakeMs()
    firstLooks.set(sign, firstLook)
    return awakeMs() - firstLook >= 2 * signRenewalMs
  }
}

export const isSilent = createSilenceCheck({ now: () => Date.now(), awakeMs: () => performance.now() })

/**
 * Waits until it is clear whether an owner on another system still lives: until it renews its sign, has been silent for
 * too long, or removes the sign because its work is done. Needed because a restarted container counts its processes
 * anew and can't look up the former ones.
 */
export async function awaitSign(readSign: () => Promise<number | undefined>): Promise<void> {
  const seen = await readSign()
  while (seen !== undefined && !isSilent(seen) && (await readSign()) === seen) await sleep(lookPauseMs)
}
