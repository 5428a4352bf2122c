/*
 * Installs one release of the tool into a cache folder. The retry loop repeats whole
 * installations: fetch the manifest, choose a package, download and unpack it in a temporary
 * folder, then swap the executable in. The stamp is removed before that swap and written after it,
 * so that an old stamp can't describe a new executable. A failed step throws, and the loop decides
 * whether to begin again.
 */
import { chmod, copyFile, mkdir, mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isRecord } from '#common/json/read.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { renameWhenFree } from '#backend/foundation/files/rename-when-free.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import type { Fetch } from '#backend/foundation/utilities/timeout-controller.ts'
import { downloadFile, requestSafely } from '#platform/updater/download.ts'
import { extractArchive } from './archives.ts'
import { qmStampFile, type QmStamp } from './qm-stamp.ts'

export interface QmRelease extends Omit<QmStamp, 'version'> {
  /** The address of the list of releases, with the placeholders `{env}`, `{platform}` and `{arch}`. */
  manifestAddress: string
  cacheFolder: string
  fetch: Fetch
  log: (line: string) => void
  /** Between attempts. */
  waitsMs?: readonly number[]
}

export interface QmManifest {
  version: string
  /** Addresses by archive kind. */
  packages: Record<string, unknown>
}

const userAgent = 'orvane-qm-installer'
/**
 * Three waits allow four attempts.
 */
const retryWaitsMs = [1000, 3000, 7000]
const archiveKinds = ['tar.gz', 'tgz', 'zip'] as const

export const qmExecutable = (platform: string): string => (platform === 'windows' ? 'qm.exe' : 'qm')

/** Answers the path of the installed executable. */
export async function downloadQmWithRetries(release: QmRelease): Promise<string> {
  const { log, waitsMs = retryWaitsMs } = release
  // Any error is retried, even one like an empty package list. With the default waits the fourth
  // failure finds nothing at index 3 and throws, keeping the last error as its cause.
  for (let attempt = 1; ; attempt++) {
    try {
      return await installQmRelease(release)
    } catch (err) {
      const message = errorMessage(err)
      const waitMs = waitsMs[attempt - 1]
      if (waitMs === undefined)
        throw new Error(`qm download failed after ${attempt} attempts: ${message}`, { cause: err })
      const seconds = Math.floor(waitMs / 1000)
      log(`[qm] download attempt ${attempt} failed (${message}); retrying in ${seconds}s…`)
      await wait(waitMs)
    }
  }
}

export async function installQmRelease(release: QmRelease): Promise<string> {
  const { env, platform, arch, cacheFolder, fetch, log } = release
  await mkdir(cacheFolder, { recursive: true })
  const address = release.manifestAddress
    .replaceAll('{env}', env)
    .replaceAll('{platform}', platform)
    .replaceAll('{arch}', arch)
  const { version, packages } = await fetchQmManifest(address, fetch)
  log(`[qm] manifest: v${version}`)
  const chosen = chooseQmPackage(packages)
  log(`[qm] downloading ${chosen.address}`)
  // Each attempt has a new folder, so nothing of a broken download reaches the next one.
  const work = await mkdtemp(join(tmpdir(), 'orvane-qm-'))
  try {
    const archive = join(work, archiveName(chosen))
    const unpacked = join(work, 'extract')
    await downloadFile(chosen.address, archive, { fetch, headers: { 'User-Agent': userAgent } })
    await mkdir(unpacked)
    await extractArchive(archive, unpacked)
    const name = qmExecutable(platform)
    // The archive may wrap its content, as in `qm-3.1/bin/qm`, so the whole tree is searched and
    // the first regular file of that name is taken.
    const found = (await readdir(unpacked, { recursive: true, withFileTypes: true })).find(
      (entry) => entry.isFile() && entry.name === name,
    )
    if (!found) throw new Error(`Unable to find ${name} in the extracted archive`)
    const path = join(cacheFolder, name)
    // Lies beside the target, so the rename stays within one file system, which the temporary
    // folder may not share. The process id keeps two installing processes from writing to the same
    // file.
    const partial = `${path}.${process.pid}.tmp`
    // Until the new stamp stands, whatever lies here counts as unknown, and is never run under the old one.
    await rm(join(cacheFolder, qmStampFile), { force: true })
    await copyFile(join(found.parentPath, name), partial)
    // Done before the rename, so the final path doesn't get a copy that can't be run. Files from a
    // zip are written without their modes.
    if (platform !== 'windows') await chmod(partial, 0o755)
    await renameWhenFree(partial, path)
    // Comes last: if an earlier step fails, findQm sees no matching stamp and asks for a download
    // again.
    await replaceFile(
      join(cacheFolder, qmStampFile),
      JSON.stringify({ env, platform, arch, version } satisfies QmStamp),
    )
    log(`[qm] installed v${version} → ${path}`)
    return path
  } finally {
    await rm(work, { recursive: true, force: true })
  }
}

export async function fetchQmManifest(address: string, fetch: Fetch): Promise<QmManifest> {
  const response = await requestSafely(address, { fetch, headers: { 'User-Agent': userAgent } })
  // A 204 counts as `ok` but has no body to parse, so it must be caught before the steps below.
  if (response.status === 204) {
    throw new Error(`GET ${address} → 204 No Content (no active release for this env/platform/arch)`)
  }
  if (!response.ok) throw new Error(`GET ${address} → ${response.status}`)
  const body: unknown = await response.json()
  if (!isRecord(body) || typeof body.version !== 'string' || !isRecord(body.packages)) {
    throw new Error(`Malformed qm manifest: ${JSON.stringify(body)}`)
  }
  return { version: body.version, packages: body.packages }
}

export interface QmPackage {
  kind: string
  address: string
}

/** Chooses the package for a system, whose own kind comes first. */
export function chooseQmPackage(packages: Record<string, unknown>, platform = process.platform): QmPackage {
  const kinds = Object.keys(packages)
  if (kinds.length === 0) throw new Error('Manifest packages is empty')
  // Windows goes through the kinds backwards: zip, tgz, tar.gz. `toReversed` makes a copy, so the
  // shared list keeps its order.
  const preferred = platform === 'win32' ? archiveKinds.toReversed() : archiveKinds
  // If no known kind holds a string, the first key is taken: `{ deb: 'd' }` gives `deb`.
  const kind = preferred.find((each) => typeof packages[each] === 'string') ?? kinds[0]!
  const address = packages[kind]
  if (typeof address !== 'string') throw new Error('Manifest package URL is not a string')
  return { kind, address }
}

/** The manifest says what the archive is, and its address need not end like it. */
function archiveName({ kind, address }: QmPackage): string {
  // extractArchive goes by the file's name, so a known kind sets the ending even for an address
  // that ends in `/download`. Another kind takes the address's last segment.
  if (archiveKinds.some((known) => known === kind)) return `qm-archive.${kind}`
  return new URL(address).pathname.split('/').at(-1) || 'qm-archive.bin'
}
