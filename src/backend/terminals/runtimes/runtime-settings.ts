import { createHash } from 'node:crypto'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

export interface RuntimeSettings {
  /** The folder with the files that the application brings for Orbiters. */
  sourceRoot: string
  /** The folder in which they are published, for all data folders of the user. */
  runtimeRoot: string
  /** How long an Orbiter runs without a back end before it ends itself. */
  maxDetachedMs: number
  shellMaxDetachedMs: number
  /** Whether Orbiters are started in advance for terminals. */
  terminalPool: boolean
  /** Identifies the data folder without telling where it is. */
  installId: string
  dataDir: string
}

const hourMs = 3_600_000

/** How long Orbiters run without a back end. Time during which the machine sleeps doesn't count. */
const detachLimits = {
  release: { maxDetachedMs: 7 * 24 * hourMs, shellMaxDetachedMs: 7 * 24 * hourMs },
  /**
   * The limit for a start from source. Developers of Orvane leave more Orbiters behind, so it is shorter. But `npm
   * start` is for everybody, so it spans a long weekend.
   */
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
  /** Whether Orvane runs from its sources, or isn't a release. */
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

/** Identifies the data folder at an absolute path. */
export const installIdOf = (dataDir: string): string => createHash('sha256').update(dataDir).digest('hex')

/**
 * Other roots for runtimes, for homes on a file system that runs no programs. Others can write there, so their names
 * say whose they are.
 */
export function alternativeRuntimeRoots(platform = process.platform, uid = process.getuid?.()): string[] {
  if (platform === 'win32' || uid === undefined) return []
  const parents = platform === 'darwin' ? ['/private/var/tmp', '/private/tmp'] : ['/var/tmp', '/tmp']
  return parents.map((parent) => join(parent, `orvane-runtimes-${uid}`))
}
