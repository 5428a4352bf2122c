import { randomUUID } from 'node:crypto'
import { lstat, mkdir, realpath, writeFile } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, normalize } from 'node:path'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { oneAtATime } from '../runtimes/one-at-a-time.ts'
import { writeOwnerMarker } from '../runtimes/owner-marker.ts'
import {
  isSessionFolderName,
  logFolderName,
  ownSocketOf,
  sessionsOf,
  socketPointerName,
} from '../runtimes/session-folders.ts'
import {
  allocateSocketPath,
  fitsSocketPath,
  removeSocketFolder,
  type SocketFolderSettings,
} from '../runtimes/socket-folders.ts'
import type { TimeStep } from '../runtimes/timed-step.ts'

export interface SessionDirectory {
  directory: string
  /** The socket or pipe at which the Orbiter will listen. */
  endpoint: string
  /** The path of the socket inside the folder, which may be too long for a socket. */
  inDirectory: string
}

export type AllocateSessionDirectory = (runtimeRoot: string) => Promise<SessionDirectory>

/** Creates folders for new Orbiters, each marked as belonging to this data folder. */
export function createSessionDirectories({
  installId,
  sockets,
  timeStep,
  platform = process.platform,
}: {
  installId: string
  sockets: SocketFolderSettings
  timeStep: TimeStep
  platform?: NodeJS.Platform
}): AllocateSessionDirectory {
  const alone = oneAtATime()

  async function allocateEndpoint(inDirectory: string): Promise<string> {
    if (platform === 'win32') return `\\\\.\\pipe\\orvane-orbiter-${randomUUID()}`
    if (fitsSocketPath(inDirectory)) return inDirectory
    return timeStep('orbiter.allocate-socket-directory', () => alone(() => allocateSocketPath(installId, sockets)))
  }

  return async (runtimeRoot) => {
    const directory = join(sessionsOf(runtimeRoot), randomUUID())
    const inDirectory = ownSocketOf(directory)
    const endpoint = await allocateEndpoint(inDirectory)
    const isElsewhere = platform !== 'win32' && endpoint !== inDirectory
    try {
      await alone(async () => {
        await mkdir(directory, { recursive: true, mode: 0o700 })
        await writeOwnerMarker(directory, installId)
        if (isElsewhere) await writeFile(join(directory, socketPointerName), endpoint, { flag: 'wx', mode: 0o600 })
      })
    } catch (err) {
      if (isElsewhere) await removeSocketFolder(endpoint, sockets).catch(() => {})
      throw err
    }
    return { directory, endpoint, inDirectory }
  }
}

export interface LogDirectoryPlace {
  /** The runtime root. */
  root: string
  sessionsRoot: string
  sessionDirectory: string
  path: string
}

/**
 * Splits the path of an Orbiter's log folder. Stored paths decide what is deleted, so only the exact form
 * ROOT/sessions/ID/log is accepted.
 */
export function parseLogDirectory(path: string): LogDirectoryPlace {
  const sessionDirectory = dirname(path)
  const sessionsRoot = dirname(sessionDirectory)
  const root = dirname(sessionsRoot)
  const isExact =
    isAbsolute(path) &&
    normalize(path) === path &&
    isSessionFolderName(basename(sessionDirectory)) &&
    path === join(sessionsOf(root), basename(sessionDirectory), logFolderName)
  if (!isExact) throw new Error('Orbiter log directory is outside its exact session path')
  return { root, sessionsRoot, sessionDirectory, path }
}

/** The session's folder, or undefined when it is gone. */
export function findSessionDirectory(logDirectory: string): Promise<string | undefined> {
  const { root, sessionsRoot, sessionDirectory } = parseLogDirectory(logDirectory)
  return findRealFolder([root, sessionsRoot, sessionDirectory], 'session')
}

export function findLogDirectory(logDirectory: string): Promise<string | undefined> {
  const { root, sessionsRoot, sessionDirectory, path } = parseLogDirectory(logDirectory)
  return findRealFolder([root, sessionsRoot, sessionDirectory, path], 'log')
}

/**
 * Answers the last of nested folders, each of which must be a real one. Only those of the session itself may be
 * missing: when others are, the whole disk may be out of sight.
 */
async function findRealFolder(folders: string[], kind: 'session' | 'log'): Promise<string | undefined> {
  const [root, sessionsRoot] = folders
  for (const folder of folders) {
    try {
      if (!(await lstat(folder)).isDirectory()) {
        throw new Error(`Orbiter ${kind} path must contain only real directories`)
      }
    } catch (err) {
      if (isMissing(err) && folder !== root && folder !== sessionsRoot) return undefined
      throw err
    }
    if ((await realpath(folder)) !== folder) throw new Error(`Orbiter ${kind} path escaped through a filesystem alias`)
  }
  return folders.at(-1)
}
