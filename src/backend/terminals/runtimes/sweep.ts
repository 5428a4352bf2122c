/*
 * Finds folders left behind by Orbiters and deletes those that are provably unused. Both sweeps
 * list candidates by the form of their names, drop the ones that the settings name as needed, and
 * hand the rest one by one to `sweep`, which gathers results and errors. A folder must be old
 * enough, and a socket found in it or through its pointer must refuse connections. Sweeping a
 * session folder leaves a socket folder that it points to alone; that one is judged by
 * `sweepSocketFolders`.
 */
import { lstat, readdir, readFile, rm, rmdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { endedFileName } from '#common/orbiter/settings.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { isPrivateFolder, isRealFolder } from './files.ts'
import { ownerMarkerName, readOwnerMarker } from './owner-marker.ts'
import { isSessionFolderName, logFolderName, ownSocketOf, sessionsOf, socketPointerName } from './session-folders.ts'
import {
  isSocketFolderName,
  isSocketPathOfUser,
  listUserSocketFolders,
  removeSocket,
  removeSocketFolder,
  socketName,
  validateSocketPath,
  type SocketFolderSettings,
} from './socket-folders.ts'
import { probeSocket, type SocketProbe } from './socket-probe.ts'

const dayMs = 86_400_000

export interface SweepSettings {
  installId: string
  minAgeMs?: number
  /** Session folders and sockets of Orbiters that are being started. */
  protectedPaths?: ReadonlySet<string>
  /** The folders of sessions and sockets that stored Orbiters name. */
  referencedFolders: ReadonlySet<string>
  sockets?: SocketFolderSettings
  now?: () => number
  probe?: SocketProbe
}

/**
 * A folder that was kept on purpose is in neither list. `failed` has those where the judgement or
 * the deletion threw, so such a folder may be partly deleted.
 */
export interface SweepResult {
  removed: string[]
  failed: { path: string; error: Error }[]
}

/** Deletes folders of Orbiters that no database names any more. In doubt, a folder stays. */
export async function sweepSessionFolders(runtimeRoot: string, settings: SweepSettings): Promise<SweepResult> {
  const sessions = sessionsOf(runtimeRoot)
  for (const folder of [runtimeRoot, sessions]) {
    // A missing folder means that there is nothing to sweep, and one that isn't private to the
    // user isn't touched; neither counts as a failure.
    if (!(await unlessMissing(lstat(folder))) || !(await isOwnFolder(folder))) return { removed: [], failed: [] }
  }
  const names = (await readdir(sessions)).filter(isSessionFolderName)
  return sweep(
    names.map((name) => join(sessions, name)).filter((folder) => !isNeeded(folder, settings)),
    async (folder) => {
      const decision = await judgeSessionFolder(folder, settings)
      if (decision === 'keep') return false
      if (decision === 'remove-all') await rm(folder, { recursive: true, force: true })
      else {
        if (decision === 'remove-marker') await rm(join(folder, ownerMarkerName), { force: true })
        // Fails when something was put into it meanwhile.
        await rmdir(folder)
      }
      return true
    },
  )
}

export async function sweepSocketFolders(settings: SweepSettings): Promise<SweepResult> {
  const { sockets = {} } = settings
  // `listUserSocketFolders` throws without a user id, so systems that have none end here.
  if ((sockets.uid ?? process.getuid?.()) === undefined) return { removed: [], failed: [] }
  const folders: string[] = []
  for (const userFolder of await listUserSocketFolders(sockets)) {
    // The listed folders are only derived from existing bases and needn't exist themselves.
    const names = await readdir(userFolder).catch(() => [])
    folders.push(...names.filter(isSocketFolderName).map((name) => join(userFolder, name)))
  }
  return sweep(
    folders.filter((folder) => !isNeeded(folder, settings) && !isNeeded(join(folder, socketName), settings)),
    (folder) => sweepSocketFolder(folder, settings),
  )
}

async function sweep(folders: string[], remove: (folder: string) => Promise<boolean>): Promise<SweepResult> {
  const result: SweepResult = { removed: [], failed: [] }
  for (const path of folders) {
    // Caught for each folder, so that one that can't be judged or deleted doesn't hold up the
    // others.
    try {
      if (await remove(path)) result.removed.push(path)
    } catch (error) {
      result.failed.push({ path, error: error as Error })
    }
  }
  return result
}

const isNeeded = (path: string, { referencedFolders, protectedPaths }: SweepSettings) =>
  referencedFolders.has(path) || (protectedPaths?.has(path) ?? false)

const isOwnFolder = async (folder: string) => (await isRealFolder(folder)) && (await isPrivateFolder(folder))

/**
 * The limit itself counts as old: with the default, an age of 86,400,000 ms passes and 86,399,999
 * doesn't. A time in the future gives a negative age and so keeps the folder.
 */
const isOldEnough = (sinceMs: number, { minAgeMs = dayMs, now = Date.now }: SweepSettings) =>
  now() - sinceMs >= minAgeMs

/** Whether nothing has listened at the socket for long enough. */
async function isDeadSocket(path: string, sinceMs: number, settings: SweepSettings): Promise<boolean> {
  // `lstat` doesn't follow links, so a link to a socket isn't taken for one.
  const facts = await lstat(path)
  if (!facts.isSocket() || !isOldEnough(Math.max(sinceMs, facts.mtimeMs), settings)) return false
  // Probed last, so that young sockets are never connected to. A timeout or any other error than a
  // refusal leaves the socket standing.
  return (await (settings.probe ?? probeSocket)(path)) === 'refused'
}

type Decision = 'keep' | 'remove-all' | 'remove-marker' | 'remove-empty'

/**
 * The order matters: ownership comes before content, and a socket in the folder decides alone,
 * whatever else lies there. Each later test relies on the earlier ones having ruled out their
 * cases.
 */
async function judgeSessionFolder(folder: string, settings: SweepSettings): Promise<Decision> {
  if (!(await isOwnFolder(folder))) return 'keep'
  const marker = await readOwnerMarker(folder, settings.installId)
  if (marker.owner === 'theirs') return 'keep'
  const names = await readdir(folder)
  const { mtimeMs } = await lstat(folder)
  // The newest time counts. A folder's own time changes when entries come or go, but not when a
  // file in it is written to.
  let sinceMs = Math.max(mtimeMs, marker.mtimeMs)
  if (marker.owner === 'unmarked') {
    // Without a marker nothing tells whose files these are, so only an empty folder may go.
    return names.length === 0 && isOldEnough(sinceMs, settings) ? 'remove-empty' : 'keep'
  }
  if (names.includes(socketName)) {
    return (await isDeadSocket(ownSocketOf(folder), sinceMs, settings)) ? 'remove-all' : 'keep'
  }
  // The marker was read as ours, so the single entry is the marker and no Orbiter has left
  // anything here.
  if (names.length === 1) return isOldEnough(sinceMs, settings) ? 'remove-marker' : 'keep'
  // Whoever was killed before it could note the end has left the log, too.
  if (names.includes(endedFileName)) return isOldEnough(sinceMs, settings) ? 'remove-all' : 'keep'

  // With neither a socket here nor a noted end, only a socket elsewhere can show that the Orbiter
  // is gone.
  const pointer = await readSocketPointer(folder, settings.sockets)
  if (!pointer) return 'keep'
  // Writing to a log leaves the folder's time as it is, so the log's own times are needed to
  // notice recent activity.
  sinceMs = Math.max(sinceMs, pointer.mtimeMs, await newestTimeIn(join(folder, logFolderName)))
  if (!isOldEnough(sinceMs, settings)) return 'keep'
  if (await unlessMissing(lstat(pointer.socket))) {
    return (await isDeadSocket(pointer.socket, sinceMs, settings)) ? 'remove-all' : 'keep'
  }
  // A folder without its socket may still be waiting for its Orbiter; only when the folder is
  // gone, too, is the session over.
  return (await unlessMissing(lstat(dirname(pointer.socket)))) ? 'keep' : 'remove-all'
}

async function readSocketPointer(
  folder: string,
  sockets: SocketFolderSettings = {},
): Promise<{ socket: string; mtimeMs: number } | undefined> {
  const path = join(folder, socketPointerName)
  const facts = await unlessMissing(lstat(path))
  if (!facts?.isFile() || (sockets.uid ?? process.getuid?.()) === undefined) return undefined
  const socket = await readFile(path, 'utf8')
  // The content must be the exact path. Even a line break at its end would change the file name
  // from `s`, and the pointer would be ignored.
  if (!(await isSocketPathOfUser(socket, sockets))) return undefined
  const isThere = await unlessMissing(lstat(dirname(socket)))
  // When the socket's folder is gone it can't be checked itself, so the user's folder above it has
  // to be there and private instead.
  const isValid = isThere
    ? await validateSocketPath(socket, sockets).then(
        () => true,
        () => false,
      )
    : await isOwnFolder(dirname(dirname(socket))).catch(() => false)
  return isValid ? { socket, mtimeMs: facts.mtimeMs } : undefined
}

async function newestTimeIn(folder: string): Promise<number> {
  const names = (await unlessMissing(readdir(folder, { recursive: true }))) ?? []
  // The empty name stands for the folder itself. Entries that vanish meanwhile count as 0, as does
  // a missing folder, and so don't affect the caller's maximum.
  const facts = await Promise.all(['', ...names].map((name) => unlessMissing(lstat(join(folder, name)))))
  return Math.max(0, ...facts.map((found) => found?.mtimeMs ?? 0))
}

async function sweepSocketFolder(folder: string, settings: SweepSettings): Promise<boolean> {
  const facts = await unlessMissing(lstat(folder))
  if (!facts) return false
  const { sockets } = settings
  const path = join(folder, socketName)
  // Throws for a folder that is open to others, which therefore shows up in `failed` instead of
  // being passed over.
  await validateSocketPath(path, sockets)
  const marker = await readOwnerMarker(folder, settings.installId)
  if (marker.owner === 'theirs') return false
  const sinceMs = Math.max(facts.mtimeMs, marker.mtimeMs)
  if (!(await unlessMissing(lstat(path)))) {
    // Reached for unmarked folders, too, such as one whose maker was killed before it wrote the
    // marker. Foreign files in it make the final `rmdir` fail.
    return isOldEnough(sinceMs, settings) && (await removeSocketFolder(path, sockets))
  }
  // With a socket present, a missing marker isn't enough: the folder must be marked as ours.
  if (marker.owner !== 'ours' || !(await isDeadSocket(path, sinceMs, settings))) return false
  return removeSocket(path, sockets)
}
