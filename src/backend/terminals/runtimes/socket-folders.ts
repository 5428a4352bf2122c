import { randomBytes } from 'node:crypto'
import { lstat, mkdir, realpath, rm, rmdir } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join } from 'node:path'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { isPrivateFolder, isRealFolder } from './files.ts'
import { ownerMarkerName, writeOwnerMarker } from './owner-marker.ts'

/** The longest path that a local socket may have on all systems that Orvane runs on. */
const maxSocketPathBytes = 103
export const socketName = 's'
const maxAttempts = 16

/**
 * Settings for sockets of Orbiters whose own folder has too long a path. Such a socket is BASE/orvane-UID/RANDOM/s, in
 * a folder that is private to the user and marked with the data folder that it belongs to.
 */
export interface SocketFolderSettings {
  uid?: number | undefined
  env?: NodeJS.ProcessEnv
  /** The base folders, in place of those that the environment names. */
  candidates?: readonly string[]
  randomName?: () => string
}

const randomHex = () => randomBytes(4).toString('hex')
export const isSocketFolderName = (name: string) => /^[0-9a-f]{8}$/.test(name)
export const fitsSocketPath = (path: string) => Buffer.byteLength(path) <= maxSocketPathBytes

function candidateBases({ env = process.env, candidates }: SocketFolderSettings): readonly string[] {
  const named = candidates ?? [env.XDG_RUNTIME_DIR, env.TMPDIR, '/tmp', '/var/tmp']
  return [...new Set(named)].filter((base): base is string => base !== undefined && isAbsolute(base))
}

function requireUid({ uid = process.getuid?.() }: SocketFolderSettings): number {
  if (uid === undefined) throw new Error('Orbiter socket directories need a POSIX user id')
  return uid
}

/** The user's own folders in all existing base folders, as real paths. */
export async function listUserSocketFolders(settings: SocketFolderSettings): Promise<string[]> {
  const uid = requireUid(settings)
  const folders = await Promise.all(candidateBases(settings).map((base) => userFolderOf(base, uid).catch(() => null)))
  return [...new Set(folders.filter((folder) => folder !== null))]
}

const userFolderOf = async (base: string, uid: number) => join(await realpath(base), `orvane-${uid}`)

export async function allocateSocketPath(installId: string, settings: SocketFolderSettings = {}): Promise<string> {
  const uid = requireUid(settings)
  const failures: unknown[] = []
  for (const base of candidateBases(settings)) {
    try {
      const userFolder = await userFolderOf(base, uid)
      await mkdir(userFolder, { recursive: true, mode: 0o700 })
      await requirePrivate(userFolder)
      const folder = await createFreshFolder(userFolder, installId, settings.randomName)
      const path = join(folder, socketName)
      if (fitsSocketPath(path)) return path
      await rm(folder, { recursive: true, force: true })
      throw new Error(`${base} is too long for a local socket`)
    } catch (err) {
      failures.push(err)
    }
  }
  throw new AggregateError(failures, 'No short private directory is available for an orbiter socket')
}

async function createFreshFolder(userFolder: string, installId: string, randomName = randomHex): Promise<string> {
  for (let attempt = 0; attempt < maxAttempts; attempt += 1) {
    const name = randomName()
    if (!isSocketFolderName(name)) throw new Error('Invalid orbiter socket directory name')
    const folder = join(userFolder, name)
    try {
      await mkdir(folder, { mode: 0o700 })
    } catch (err) {
      if ((err as NodeJS.ErrnoException).code === 'EEXIST') continue
      throw err
    }
    await requirePrivate(folder)
    await writeOwnerMarker(folder, installId)
    return folder
  }
  throw new Error('Unable to create a fresh orbiter socket directory')
}

async function requirePrivate(folder: string): Promise<void> {
  if ((await isRealFolder(folder)) && (await isPrivateFolder(folder))) return
  throw new Error(`Orbiter socket directory is not private to this user: ${folder}`)
}

/** Whether a path has the form of a socket that was allocated here for this user, whether or not it exists. */
export async function isSocketPathOfUser(path: string, settings: SocketFolderSettings = {}): Promise<boolean> {
  const folder = dirname(path)
  return (
    isAbsolute(path) &&
    fitsSocketPath(path) &&
    basename(path) === socketName &&
    isSocketFolderName(basename(folder)) &&
    (await listUserSocketFolders(settings)).includes(dirname(folder))
  )
}

/** Fails unless the socket's folder is one that was made here, and still closed to others. */
export async function validateSocketPath(path: string, settings: SocketFolderSettings = {}): Promise<void> {
  if (!(await isSocketPathOfUser(path, settings))) throw new Error('Orbiter socket lies outside of its directories')
  await requirePrivate(dirname(dirname(path)))
  await requirePrivate(dirname(path))
}

/** Removes an allocated path that no Orbiter has used. Does nothing when it is gone. */
export async function removeSocketFolder(path: string, settings: SocketFolderSettings = {}): Promise<boolean> {
  if (!(await unlessMissing(lstat(dirname(path))))) return false
  await validateSocketPath(path, settings)
  // Only what belongs there: whatever else somebody put into the folder keeps it.
  await rm(join(dirname(path), ownerMarkerName), { force: true })
  await rmdir(dirname(path))
  return true
}

export async function removeSocket(path: string, settings: SocketFolderSettings = {}): Promise<boolean> {
  if (!(await unlessMissing(lstat(dirname(path))))) return false
  await validateSocketPath(path, settings)
  const facts = await unlessMissing(lstat(path))
  if (facts && !facts.isSocket()) throw new Error('Orbiter socket path holds something else than a socket')
  await rm(path, { force: true })
  return removeSocketFolder(path, settings)
}
