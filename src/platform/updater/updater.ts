import { existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { compareVersions } from '#common/text/version-order.ts'
import { hashFile } from '#backend/foundation/files/hash-file.ts'
import { renameWhenFree } from '#backend/foundation/files/rename-when-free.ts'
import { readMakerServices } from '#backend/foundation/maker-services.ts'
import { canListProcesses, readProcessTable } from '#backend/foundation/processes/process-table.ts'
import type { Fetch } from '#backend/foundation/utilities/timeout-controller.ts'
import { createFetchOpener } from '#backend/providers/clients/core/open-fetch.ts'
import { Events } from '../events.ts'
import type { App } from '../services.ts'
import { BrokenDownloadError, downloadFile, requestSafely } from './download.ts'
import type { FeedPackage } from './feed.ts'
import { openInstallation, type KnownPackage, type Obstacle } from './installation.ts'
import { launchCommand, readRelease, type Release } from './release.ts'
import { requireRoom } from './room.ts'

export interface DownloadedUpdate {
  version: string
  /** Null for a version that was unpacked already. */
  downloadedFile: string | null
}

export interface UpdaterEvents {
  available: [update: { version: string }]
  none: []
  progress: [download: UpdateBytes]
  /** All bytes are there, and are compared with what the maker announced. */
  verifying: []
  downloaded: [update: DownloadedUpdate]
  error: [error: unknown, operation: 'check' | 'download']
}

export interface UpdateBytes {
  transferred: number
  total: number
  bytesPerSecond: number | null
}

/** What the updater tells of its work. */
export interface UpdaterLog {
  info(message: unknown, ...details: unknown[]): void
  error(message: unknown, ...details: unknown[]): void
}

/** Puts newer versions of this program in its place. Only one program at a time may use it. */
export interface Updater {
  log: UpdaterLog
  /** Downloads what a check finds without being asked. */
  autoDownload: boolean
  /** A version that is unpacked takes this one's place when the program ends. */
  installOnQuit: boolean
  /** Why no other version can be put in the place of this one; null when it can. */
  findObstacle(): Obstacle | null
  readonly root: string
  /** What the feed named last, newer or not. */
  readonly feedVersion: string | null
  /** The newest version when it is newer than this one. Fails when the feed cannot be read, or is not the maker's. */
  check(): Promise<{ version: string } | null>
  /** Fetches what the last check found. */
  download(): Promise<void>
  /** Unpacks what was downloaded and proves that it starts, so that putting it in place takes no time. */
  stage(signal?: AbortSignal): Promise<void>
  /** The downloaded version starts from now on. With arguments it does so as soon as this program has ended. */
  install(startArguments: readonly string[] | null): Promise<void>
  /** Removes versions that nobody needs any more, and what an update left behind that was broken off. */
  tidyUp(): Promise<void>
  on<Name extends keyof UpdaterEvents>(event: Name, listener: (...args: UpdaterEvents[Name]) => void): () => void
}

export interface UpdaterOptions {
  release: Release
  app: Pick<App, 'onExit' | 'path' | 'relaunch' | 'switchValue'>
  /** Where the maker announces versions. */
  feed: string
  /** Made when it is first needed. */
  openFetch: () => Promise<Fetch>
}

interface Found extends KnownPackage, FeedPackage {}

/** Progress more often than this helps nobody. */
const progressMs = 200
/** How much an unpacked package takes for each of its bytes, until its true size is known. */
const unpackedPerByte = 2.5

export function createUpdater({ release, app, feed, openFetch }: UpdaterOptions): Updater {
  const events = new Events<UpdaterEvents>()
  const installation = openInstallation(release)
  // Where the person can't write to the installation, they still hear of the update, and what to do.
  const downloads = join(app.path('userData'), 'updates')
  /** What a download that broke off has brought. Named by its digest, so that nothing else is put behind it. */
  const partialFile = ({ sha256 }: KnownPackage) => join(downloads, `${sha256}.partial`)
  const removePartials = () => {
    const names = existsSync(downloads) ? readdirSync(downloads) : []
    for (const name of names) if (name.endsWith('.partial')) rmSync(join(downloads, name), { force: true })
  }
  const packageFile = (version: string) => join(downloads, `${version}.tar.gz`)
  let feedVersion: string | null = null
  let found: Found | null = null
  let downloaded: (KnownPackage & { file: string | null }) | null = null
  let downloading: Promise<void> | null = null
  let staging: Promise<void> = Promise.resolve()

  // Whoever listens hears of a failure, whoever asked for the work.
  const reporting = async <T>(operation: 'check' | 'download', work: () => Promise<T>): Promise<T> => {
    try {
      return await work()
    } catch (err) {
      updater.log.error(err)
      events.emit('error', err, operation)
      throw err
    }
  }

  async function readFeed(): Promise<Found | null> {
    const { readSignedFeed, systemName } = await import('./feed.ts')
    const response = await requestSafely(feed, { fetch: await openFetch() })
    if (!response.ok) throw new Error(`GET ${feed} → ${response.status}`)
    const { version, packages } = readSignedFeed(await response.text(), release.updateKey)
    feedVersion = version
    const ours = packages[systemName]
    return ours && compareVersions(version, release.version) > 0 ? { version, ...ours } : null
  }

  async function fetchPackage(update: Found): Promise<void> {
    const { version, sha256, address, bytes } = update
    const tell = (file: string | null) => {
      downloaded = { version, sha256, file }
      events.emit('downloaded', { version, downloadedFile: file })
    }
    if (installation.has(update)) return tell(null)
    // It may be being unpacked just now.
    if (downloaded?.file && downloaded.sha256 === sha256) return tell(downloaded.file)
    const file = packageFile(version)
    // From an earlier run that could not unpack it.
    if (existsSync(file) && (await hashFile(file)) === sha256) return tell(file)
    if (downloaded?.file) downloaded = null
    const partial = partialFile(update)
    mkdirSync(downloads, { recursive: true })
    for (const name of readdirSync(downloads)) {
      if (join(downloads, name) !== partial) rmSync(join(downloads, name), { recursive: true })
    }
    const sizeOfPartial = () => statSync(partial, { throwIfNoEntry: false })?.size ?? 0
    await requireRoom([
      { folder: downloads, bytes: bytes - sizeOfPartial() },
      ...(installation.findObstacle() ? [] : [{ folder: installation.versions, bytes: unpackedPerByte * bytes }]),
    ])
    const fetch = await openFetch()
    for (let isWhole = sizeOfPartial() >= bytes; !isWhole;) {
      const held = sizeOfPartial()
      const startedAt = performance.now()
      let toldAt = -Infinity
      try {
        await downloadFile(new URL(address, feed).href, partial, {
          fetch,
          resumes: true,
          onProgress(transferred) {
            const now = performance.now()
            if (now - toldAt < progressMs && transferred < bytes) return
            toldAt = now
            const seconds = (now - startedAt) / 1000
            const bytesPerSecond = seconds > 0 ? Math.max(0, transferred - held) / seconds : null
            events.emit('progress', { transferred, total: bytes, bytesPerSecond })
          },
        })
        isWhole = true
      } catch (err) {
        // As long as something comes it goes on. What is there waits for the next check.
        if (!(err instanceof BrokenDownloadError) || sizeOfPartial() <= held) throw err
        updater.log.info('a download broke off and goes on', { held: sizeOfPartial(), bytes })
      }
    }
    events.emit('verifying')
    if ((await hashFile(partial)) !== sha256) {
      rmSync(partial)
      throw new Error('What was downloaded is not what the maker of this Orvane has signed.')
    }
    await renameWhenFree(partial, file)
    tell(file)
  }

  const unpack = async (signal?: AbortSignal) => {
    if (!downloaded) throw new Error('No update is downloaded.')
    const { file, ...known } = downloaded
    if (!file) return
    await installation.add(file, known, signal)
    if (downloaded.file === file) downloaded = { ...known, file: null }
    rmSync(file, { force: true })
  }
  const stage = (signal?: AbortSignal) => {
    // One that was broken off still tidies up.
    const unpacking = staging.then(() => unpack(signal))
    staging = unpacking.catch(() => {})
    return unpacking
  }

  const updater: Updater = {
    log: { info() {}, error() {} },
    autoDownload: true,
    installOnQuit: true,
    root: release.root,
    get feedVersion() {
      return feedVersion
    },
    findObstacle: () => installation.findObstacle(),
    on: (event, listener) => events.on(event, listener),
    stage,
    check: () =>
      reporting('check', async () => {
        const update = await readFeed()
        updater.log.info('checked for updates', { found: update?.version ?? null })
        found = update
        if (!update) {
          if (!downloading) removePartials()
          events.emit('none')
          return null
        }
        events.emit('available', { version: update.version })
        // Whoever asked for the check need not wait; the listeners hear how it ends.
        if (updater.autoDownload) updater.download().catch(() => {})
        return { version: update.version }
      }),
    download() {
      downloading ??= reporting('download', async () => {
        if (!found) throw new Error('No update was found.')
        await fetchPackage(found)
      }).finally(() => (downloading = null))
      return downloading
    },
    async tidyUp() {
      // Somebody else has unpacked it, where this person can't write to the installation.
      rmSync(packageFile(release.version), { force: true })
      const removed = await installation.removeOld(isRunningFrom)
      if (removed.length > 0) updater.log.info('removed old versions', removed)
    },
    async install(startArguments) {
      await stage()
      installation.switchTo(downloaded!.version)
      if (!startArguments) return
      const { path, args } = launchCommand(release)
      const dataDir = app.switchValue('user-data-dir')
      app.relaunch({ path, args: [...args, ...(dataDir ? [`--user-data-dir=${dataDir}`] : []), ...startArguments] })
    },
  }
  app.onExit(async () => {
    if (updater.installOnQuit && downloaded && !downloaded.file) installation.switchTo(downloaded.version)
  })
  return updater
}

/** Where processes can't be listed, nobody is known to run from there. */
async function isRunningFrom(folder: string): Promise<boolean> {
  if (!canListProcesses(process.platform)) return false
  return (await readProcessTable()).some(({ args }) => args.includes(folder))
}

/** A package may come slowly. */
const requestMs = 2 * 60 * 60_000

/** Null in a checkout, and for a release whose maker announces nothing. */
export function openUpdater(app: UpdaterOptions['app'], env: NodeJS.ProcessEnv = process.env): Updater | null {
  const release = readRelease()
  const feed = readMakerServices(env).updateFeed || release?.feed
  if (!release?.updateKey || !feed) return null
  return createUpdater({ release, app, feed, openFetch: createFetchOpener(env, requestMs) })
}
