/*
 * Keeps runtime leases as JSON files in one index folder below the runtime root, one file for each
 * lease, named by its id. A lease is checked, written as a draft and renamed into place, and its
 * holder gets a handle that can release it. Before a lease is deleted or relied on, its file is
 * read again and compared with what the holder remembers, since other processes share the folder.
 * A starting back end's reservation is given up only after the Orbiter's own lease has been
 * confirmed. Questions about whether a runtime is still needed are answered from the files alone,
 * with doubts mostly counting as need.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, open, readdir, realpath, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { isRecord, parseJson } from '#common/json/read.ts'
import { ownPidNamespace } from '#backend/foundation/processes/process-table.ts'
import { isMissing, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { renameWhenFree } from '#backend/foundation/files/rename-when-free.ts'
import { isRealFolder, openRegularFile, syncFolder } from './files.ts'
import { parseLease, readLease, type LeaseReading, type RuntimeLease } from './lease.ts'
import { leaseOwnerLiveness, type OwnerLivenessSources } from './lease-owner.ts'
import { isSha256 } from './manifest.ts'

const indexFolderName = 'leases'
/** The ending of files that looked like no lease. They are kept until they can be read again. */
export const quarantineSuffix = '.json.quarantined'
/**
 * Compared with the file's size before its content is read, so a huge file in the index is never
 * loaded.
 */
const maxLeaseBytes = 65_536

export interface HeldLease {
  /** The real path of the root. */
  runtimeRoot: string
  leasePath: string
  lease: RuntimeLease
  /** Deletes the lease file, unless somebody else has written it since. */
  release(): Promise<boolean>
}

export const leaseIndexOf = (runtimeRoot: string) => join(runtimeRoot, indexFolderName)
const leaseFileName = ({ leaseId }: RuntimeLease) => `${leaseId}.json`

/**
 * Works on the real path of the root, because `isRealFolder` compares the index with its own real
 * path and would refuse it below a linked root.
 */
async function ensureLeaseIndex(runtimeRoot: string): Promise<string> {
  const index = leaseIndexOf(await realpath(runtimeRoot))
  const isNew = await mkdir(index, { mode: 0o700 }).then(
    () => true,
    (err: NodeJS.ErrnoException) => {
      // Another process may have made the index first. The code is the same when a link or a file
      // has that name, which is why the folder is checked below in both cases.
      if (err.code === 'EEXIST') return false
      throw err
    },
  )
  if (!(await isRealFolder(index))) {
    throw new Error('runtime lease index must be a real directory inside the runtime root')
  }
  if (isNew) await syncFolder(dirname(index))
  return index
}

/** What a new lease says. The owner's pid counts in our PID namespace unless another one is named. */
export type LeaseRequest = Omit<RuntimeLease, 'version' | 'leaseId' | 'createdAt'>

export async function acquireRuntimeLease(runtimeRoot: string, request: LeaseRequest): Promise<HeldLease> {
  const pidNamespace = request.pidNamespace ?? ownPidNamespace()
  // The request passes the same check as a stored lease, so a bad one fails before anything is
  // written. `parseLease` refuses repeated or unsorted digests, hence the set and the sorting: [c,
  // a, c] becomes [a, c].
  const lease = parseLease({
    ...request,
    version: 1,
    leaseId: randomUUID(),
    runtimeDigests: [...new Set(request.runtimeDigests)].toSorted(),
    ...(pidNamespace !== null && { pidNamespace }),
    createdAt: new Date().toISOString(),
  })
  const index = await ensureLeaseIndex(runtimeRoot)
  const leasePath = join(index, leaseFileName(lease))
  // Whoever reads the index meets the whole lease or none.
  const draft = `${leasePath}.tmp`
  // The flag `wx` fails if the draft exists. A draft that stays behind after a crash ends in
  // `.json.tmp`, which `isLeaseFileName` doesn't accept, so it never counts as a lease.
  const file = await open(draft, 'wx', 0o600)
  try {
    await file.writeFile(`${JSON.stringify(lease)}\n`).finally(() => file.close())
    await renameWhenFree(draft, leasePath)
  } catch (err) {
    await rm(draft, { force: true })
    throw err
  }
  // Comes after the rename, so that the final name is what gets written to disk before the caller
  // relies on the lease.
  await syncFolder(index)
  return holdLease(dirname(index), leasePath, lease)
}

/**
 * Only builds the handle and touches no file. It serves new leases as well as those found in the
 * index.
 */
export function holdLease(runtimeRoot: string, leasePath: string, lease: RuntimeLease): HeldLease {
  return {
    runtimeRoot,
    leasePath,
    lease,
    async release() {
      // A file that is gone, unreadable or different gives false and is left alone, so a second
      // release also answers false.
      const reading = await readLeaseFile(leasePath)
      if (reading.kind !== 'lease' || !isSameLease(reading.lease, lease)) return false
      await rm(leasePath)
      return true
    },
  }
}

/**
 * Comparing text works because `parseLease` builds its result with the members in a fixed order
 * and drops unknown ones. Both sides must come from it.
 */
const isSameLease = (a: RuntimeLease, b: RuntimeLease) => JSON.stringify(a) === JSON.stringify(b)

async function readLeaseText(path: string): Promise<string> {
  const file = await openRegularFile(path, () => 'indexed file must be a bounded regular file')
  try {
    const { size } = await file.stat()
    if (size > maxLeaseBytes) throw new Error('indexed file must be a bounded regular file')
    return await file.readFile('utf8')
  } finally {
    await file.close()
  }
}

export async function readLeaseFile(path: string): Promise<LeaseReading> {
  let text: string
  try {
    text = await readLeaseText(path)
  } catch (err) {
    // Errors without a code are the ones thrown here for links, folders and oversized files. Those
    // and missing files are no lease. Other system errors, such as a denied access, say nothing
    // about the content, so the file is reported as unrecognised.
    const { code, message } = err as NodeJS.ErrnoException
    const isNone = code === undefined || isMissing(err)
    return isNone ? { kind: 'not-a-lease', reason: message } : { kind: 'unrecognised', reason: message, record: {} }
  }
  return readLease(text)
}

/** Checks that the lease still exists, at its place and for the same owner. Fails otherwise. */
export async function revalidateLease(held: Omit<HeldLease, 'release'>): Promise<Omit<HeldLease, 'release'>> {
  const runtimeRoot = await realpath(held.runtimeRoot)
  // The path is derived again from the root and the lease's id, so a handle that points anywhere
  // else is refused before its file is read.
  const leasePath = join(await ensureLeaseIndex(runtimeRoot), leaseFileName(held.lease))
  if (held.leasePath !== leasePath) {
    throw new Error('runtime lease path is outside its validated lease index location')
  }
  const reading = await readLeaseFile(leasePath)
  if (reading.kind !== 'lease' || !isSameLease(reading.lease, held.lease)) {
    throw new Error('runtime lease no longer matches the expected owner and generation')
  }
  return { runtimeRoot, leasePath, lease: reading.lease }
}

/** Releases the lease that a back end took for starting an Orbiter, once the Orbiter has its own. */
export async function handOverReservation(
  reservation: HeldLease,
  orbiterLease: Omit<HeldLease, 'release'>,
  sources: OwnerLivenessSources = {},
): Promise<void> {
  const [from, to] = [await revalidateLease(reservation), await revalidateLease(orbiterLease)]
  if (from.lease.holder !== 'backend' || to.lease.holder !== 'orbiter') {
    throw new Error('runtime lease handoff requires backend and orbiter holders')
  }
  if (from.runtimeRoot !== to.runtimeRoot || reservedFacts(from.lease) !== reservedFacts(to.lease)) {
    throw new Error('orbiter runtime lease does not match the startup reservation')
  }
  // "unknown" is refused too: without a confirmed owner the reservation must stay, or the runtime
  // could lose its protection.
  if ((await leaseOwnerLiveness(to.lease, sources)) !== 'alive') {
    throw new Error('orbiter runtime lease owner identity is not confirmed alive')
  }
  // The liveness check takes time, in which the reservation may have been rewritten. `release`
  // compares it once more and then refuses.
  if (!(await reservation.release())) throw new Error('startup reservation changed before lease handoff completed')
}

/**
 * What both leases must share. Holder, owner, id and creation time differ by nature and are left
 * out. An absent `maxDetachedMs` becomes null in the array, so two absent ones are equal.
 */
const reservedFacts = ({ installId, sessionId, generation, ephemeral, maxDetachedMs, runtimeDigests }: RuntimeLease) =>
  JSON.stringify([installId, sessionId, generation, ephemeral, maxDetachedMs, runtimeDigests])

const isLeaseFileName = (name: string) => name.endsWith('.json') || name.endsWith(quarantineSuffix)

/** The names of lease files, with those in quarantine. None when there is no index. */
export async function listLeaseFiles(runtimeRoot: string): Promise<string[]> {
  const index = leaseIndexOf(runtimeRoot)
  const entries = (await unlessMissing(readdir(index, { withFileTypes: true }))) ?? []
  // Links and folders are skipped, whatever their names.
  return entries.filter((entry) => entry.isFile() && isLeaseFileName(entry.name)).map(({ name }) => join(index, name))
}

/** Whether any lease may still name the runtime. A lease that can't be read counts as naming all runtimes. */
export async function isDigestLeased(
  runtimeRoot: string,
  digest: string,
  except: readonly string[] = [],
): Promise<boolean> {
  if (!isSha256(digest)) throw new TypeError('a runtime digest must be a lowercase SHA-256 digest')
  for (const path of await listLeaseFiles(runtimeRoot)) {
    if (except.includes(path)) continue
    const isQuarantined = path.endsWith(quarantineSuffix)
    let value: unknown
    try {
      value = parseJson(await readLeaseText(path))
    } catch (err) {
      // A file that vanished since the listing was released. An unreadable one in quarantine is
      // ignored, while any other counts as naming every runtime.
      if (isMissing(err) || isQuarantined) continue
      return true
    }
    if (value === undefined && !isQuarantined) return true
    const digests = isRecord(value) && Array.isArray(value.runtimeDigests) ? value.runtimeDigests : []
    // Reads the digests without `parseLease`, so a lease of an unknown version still protects just
    // the runtimes it names. One without digests protects all, unless it is in quarantine, where
    // only named digests count.
    if (digests.includes(digest) || (!isQuarantined && digests.length === 0)) return true
  }
  return false
}

/** The lease of a running Orbiter, as it is stored in the index. */
export async function findOrbiterLease(runtimeRoot: string, generation: string): Promise<HeldLease | undefined> {
  const root = await realpath(runtimeRoot)
  for (const path of await listLeaseFiles(root)) {
    const reading = await readLeaseFile(path)
    // The name must fit the lease's id, which leaves out copies under other names and files in
    // quarantine.
    if (reading.kind !== 'lease' || basename(path) !== leaseFileName(reading.lease)) continue
    const { lease } = reading
    if (lease.holder === 'orbiter' && lease.generation === generation) return holdLease(root, path, lease)
  }
  return undefined
}
