/*
 * Checks the paths that an Orbiter is given before it works with them: one function makes its
 * private folders, the other makes sure that its command lies in one of the published runtimes.
 * Both first judge the paths as text and then look at the file system, and they fail with an error
 * at the first rule that is broken. They share a strict test for one path lying inside another,
 * and no state.
 */
import { chmod, lstat, mkdir, realpath } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import { isRealFolder } from '../runtimes/files.ts'
import { isSha256 } from '../runtimes/manifest.ts'
import { validateSocketPath, type SocketFolderSettings } from '../runtimes/socket-folders.ts'

export interface OrbiterPaths {
  /** The Orbiter's own folder. */
  privateDirectory: string
  logDirectory: string
  /** The path of a socket, or the name of a named pipe on Windows. */
  endpoint: string
}

const isWindows = process.platform === 'win32'

/**
 * The folder itself doesn't count as inside: `/a/b` is inside `/a`, but `/a` is not.
 */
const isInside = (path: string, folder: string) => relative(folder, path) !== '' && holdsPath(folder, path)

/** Creates the folders in which an Orbiter works, readable for their owner only. */
export async function prepareOrbiterPaths(paths: OrbiterPaths, sockets: SocketFolderSettings = {}): Promise<void> {
  const { privateDirectory, logDirectory, endpoint } = paths
  // On Windows the endpoint names a pipe, so there is no folder to check or make for it.
  const needed = isWindows ? [privateDirectory, logDirectory] : [privateDirectory, logDirectory, endpoint]
  if (!needed.every((path) => isAbsolute(path))) throw new Error('Orbiter paths must be absolute')
  // Resolved first, so that `..` counts: `/p/../log` becomes `/log`, which is not inside `/p`.
  if (!isInside(resolve(logDirectory), resolve(privateDirectory))) {
    throw new Error('Orbiter log directory must be inside its private directory')
  }
  // The private directory comes first, so it is checked before anything is made inside it.
  const folders = [privateDirectory, logDirectory]
  if (!isWindows) {
    // Often this is the private directory again, which the `Set` below drops. A socket outside
    // must pass `validateSocketPath` instead, and its folder isn't made here.
    if (isInside(endpoint, privateDirectory)) folders.push(dirname(endpoint))
    else await validateSocketPath(endpoint, sockets)
  }
  for (const folder of new Set(folders)) {
    // `mkdir` also accepts a folder that exists, or a link to one, and then leaves its mode alone.
    // Hence the check after it, and the `chmod`, which would follow a link and so must come last.
    await mkdir(folder, { recursive: true, mode: 0o700 })
    if (!(await isRealFolder(folder))) throw new Error('Orbiter private paths must be real directories')
    await chmod(folder, 0o700)
  }
}

/** The files from which an Orbiter runs. */
export interface OrbiterRuntime {
  runtimeRoot: string
  /**
   * At least one. The command may come from any of them.
   */
  runtimeDigests: readonly string[]
  orbiterCommand: string
}

export async function validateOrbiterRuntime(runtime: OrbiterRuntime): Promise<void> {
  const { runtimeRoot, runtimeDigests, orbiterCommand } = runtime
  if (!isAbsolute(runtimeRoot) || !isAbsolute(orbiterCommand)) {
    throw new Error('Orbiter runtime and command must be absolute')
  }
  // Each digest becomes the name of a folder below, so its form is checked before it is used in a
  // path.
  if (runtimeDigests.length === 0 || !runtimeDigests.every(isSha256)) {
    throw new Error('Orbiter runtime refs must be SHA-256 digests')
  }
  // `lstat` doesn't follow a link in the last part of a path, so a linked root or command is
  // refused. A path that doesn't exist fails with the file system's own error.
  if (!(await lstat(runtimeRoot)).isDirectory() || !(await lstat(orbiterCommand)).isFile()) {
    throw new Error('Orbiter runtime and command must be real paths')
  }
  // Links further up in either path are resolved here. Otherwise a linked folder inside a runtime
  // could lead out of it while the text still matched.
  const [root, command] = [await realpath(runtimeRoot), await realpath(orbiterCommand)]
  if (!runtimeDigests.some((digest) => isInside(command, join(root, digest)))) {
    throw new Error('Orbiter command must come from the immutable runtime')
  }
}
