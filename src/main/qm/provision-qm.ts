import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Fetch } from '#backend/foundation/utilities/timeout-controller.ts'
import { findProgram } from '#platform/find-program.ts'
import { downloadQmWithRetries, qmExecutable } from './qm-release.ts'
import { readQmStamp, type QmEnvironment } from './qm-stamp.ts'

export interface QmCli {
  path: string
  source: 'env' | 'sibling' | 'cached' | 'system' | 'downloaded'
}

export interface QmOptions {
  /** Where the maker publishes releases; '' when nobody does, and then only `QM_BINARY` counts. */
  manifestAddress: string
  /** Holds the cache folders. */
  folder: string
  /** Made when something has to be downloaded. */
  openFetch: () => Promise<Fetch>
  /** The release's names; by default those of this machine. */
  platform?: string
  arch?: string
  channel?: string
  installRoot?: string
  /** Where a copy lies beside the application. */
  siblingPath?: (platform: string) => string
  /** Downloads in any case. */
  force?: boolean
  beforeDownload?: () => Promise<unknown>
  log?: (line: string) => void
  processEnv?: NodeJS.ProcessEnv
  waitsMs?: readonly number[]
}

const platformNames: Partial<Record<NodeJS.Platform, string>> = { linux: 'linux', darwin: 'darwin', win32: 'windows' }
const archNames: Partial<Record<NodeJS.Architecture, string>> = { x64: 'x64', arm64: 'arm64' }

function nameHost({ platform = platformNames[process.platform], arch = archNames[process.arch] }: QmOptions) {
  if (!platform) throw new Error(`Unsupported host platform: ${process.platform}`)
  if (!arch) throw new Error(`Unsupported host arch: ${process.arch}`)
  return { platform, arch }
}

const cacheFolderOf = ({ folder, channel, installRoot }: QmOptions) =>
  join(installRoot ?? folder, channel ? `qm-${channel}` : 'qm')

/** The person's own choice. It is the only one where the maker publishes nothing. */
export const chosenQm = (env: NodeJS.ProcessEnv = process.env): string | null => env.QM_BINARY?.trim() || null

/** A copy that can be run as it is; null when one has to be downloaded. */
export function findQm(env: QmEnvironment, options: QmOptions): QmCli | null {
  const { siblingPath, installRoot, manifestAddress, processEnv, log = console.error } = options
  const chosen = chosenQm(processEnv)
  const use = (source: QmCli['source'], path: string, version = '') => {
    log(`[qm] using ${source}${version && ` (v${version})`}: ${path}`)
    return { path, source }
  }
  if (chosen) return use('env', chosen)
  if (!manifestAddress) return null

  const { platform, arch } = nameHost(options)
  const folder = cacheFolderOf(options)
  const sibling = siblingPath?.(platform)
  const cached = join(folder, qmExecutable(platform))
  const isSibling = sibling !== undefined && existsSync(sibling)
  if (isSibling && installRoot === undefined) return use('sibling', sibling)
  if (isSibling || existsSync(cached)) {
    const path = isSibling ? sibling : cached
    const stamp = readQmStamp(folder)
    if (stamp?.env === env && stamp.platform === platform && stamp.arch === arch) {
      return use(isSibling ? 'sibling' : 'cached', path, stamp.version)
    }
    const found = stamp?.env ?? '<unstamped>'
    log(
      `[qm] cached binary at ${path} mismatches request (cached env=${found} vs requested env=${env}); re-downloading`,
    )
    return null
  }
  const system = findProgram(['qm'], processEnv ? { env: processEnv } : {})
  if (system) return use('system', system)
  log(`[qm] not found; downloading ${env}/${platform}/${arch}…`)
  return null
}

/** Sees to it that the maker's command-line tool is there. */
export async function provisionQmCli(env: QmEnvironment, options: QmOptions): Promise<QmCli> {
  const { platform, arch } = nameHost(options)
  const { force = false, beforeDownload, openFetch, manifestAddress, waitsMs, log = console.error } = options
  const found = force ? null : findQm(env, options)
  if (found) return found
  if (!manifestAddress) throw new Error('No qm tool is set up: name one in QM_BINARY.')
  if (force) log(`[qm] forced re-provision; downloading ${env}/${platform}/${arch}…`)
  await beforeDownload?.()
  const path = await downloadQmWithRetries({
    env,
    platform,
    arch,
    manifestAddress,
    cacheFolder: cacheFolderOf(options),
    fetch: await openFetch(),
    log,
    ...(waitsMs && { waitsMs }),
  })
  return { path, source: 'downloaded' }
}
