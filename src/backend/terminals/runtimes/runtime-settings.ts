import { createHash } from 'node:crypto'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

export interface RuntimeSettings {
  /** What the application brings for Orbiters. */
  sourceRoot: string
  /** Where it is published, for all data folders of the user. */
  runtimeRoot: string
  /** An Orbiter ends itself after so long without a back end. */
  maxDetachedMs: number
  shellMaxDetachedMs: number
  /** False starts no Orbiter before somebody needs it. */
  terminalPool: boolean
  /** Names the data folder without telling where it is. */
  installId: string
  dataDir: string
}

const hourMs = 3_600_000

/** Time during which the machine sleeps doesn't count. */
const detachLimits = {
  release: { maxDetachedMs: 7 * 24 * hourMs, shellMaxDetachedMs: 7 * 24 * hourMs },
  /** Who works on Orvane itself leaves more behind. But `npm start` is for everybody, and spans a long weekend. */
  source: { maxDetachedMs: 4 * 24 * hourMs, shellMaxDetachedMs: 4 * 24 * hourMs },
}

export function createRuntimeSettings({
  sourceFolder,
  dataDir,
  isSourceRun,
  env = process.env,
  home = homedir(),
}: {
  sourceFolder: string
  dataDir: string
  /** Orvane isn't installed, or is of no release. */
  isSourceRun: boolean
  env?: NodeJS.ProcessEnv
  home?: string
}): RuntimeSettings {
  const resolvedDataDir = resolve(dataDir)
  return {
    sourceRoot: resolve(sourceFolder),
    runtimeRoot: resolve(env.ORVANE_ORBITER_RUNTIME_ROOT || join(home, '.orvane', 'runtimes')),
    ...detachLimits[isSourceRun ? 'source' : 'release'],
    terminalPool: true,
    installId: installIdOf(resolvedDataDir),
    dataDir: resolvedDataDir,
  }
}

/** Of the data folder at an absolute path. */
export const installIdOf = (dataDir: string): string => createHash('sha256').update(dataDir).digest('hex')

/** For homes on a file system that runs no programs. Under names that say whose they are, since others can write there. */
export function alternativeRuntimeRoots(platform = process.platform, uid = process.getuid?.()): string[] {
  if (platform === 'win32' || uid === undefined) return []
  const parents = platform === 'darwin' ? ['/private/var/tmp', '/private/tmp'] : ['/var/tmp', '/tmp']
  return parents.map((parent) => join(parent, `orvane-runtimes-${uid}`))
}
