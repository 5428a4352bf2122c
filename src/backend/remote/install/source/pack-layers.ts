import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { copyFile, mkdir, mkdtemp, open, readdir, readFile, rm, stat, symlink } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'
import type { PlatformKey } from '#common/remote/platform-key.ts'
import { hashFile } from '#backend/foundation/files/hash-file.ts'
import { renameWhenFree } from '#backend/foundation/files/rename-when-free.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import { isPidTaken } from '#backend/foundation/processes/is-pid-taken.ts'
import { runExecFile } from '#backend/foundation/processes/run-program.ts'
import { tarProgram } from '#backend/foundation/processes/windows-system-program.ts'
import type { LayerManifest, ManifestLayer } from '../layers/manifest.ts'

/**
 * Puts the files of a layer into a folder, at the paths that they have on the host. Links are replaced by what they
 * lead to.
 */
export type LayOut = (folder: string) => unknown

export interface LayerPlan {
  id: string
  /** The layer holds no programs, so one file serves every kind of system. */
  isShared?: boolean
  /** A hash of the content. */
  key: string
  layOut: LayOut
}

export interface PackOptions {
  /**
   * The folder for the packed layers, their manifest and the build's id. Layers that it has already stay as they are.
   */
  folder: string
  platformKey: PlatformKey
  version: string
  buildId: string
}

const packedEnding = '.tar.gz'
const packMs = 10 * 60_000

export const buildIdFileName = 'build-id.txt'

export const manifestName = (version: string, platformKey: PlatformKey): string =>
  `orvane-server-${version}-${platformKey}.manifest.json`

/** Packs what a host needs to run a build as a server. The layers are cut so that a later build shares most of them. */
export async function packLayers(plans: readonly LayerPlan[], options: PackOptions): Promise<LayerManifest> {
  const { folder, platformKey, version, buildId } = options
  await mkdir(folder, { recursive: true })
  const packed = await Promise.allSettled(plans.map((plan) => packLayer(plan, options)))
  const layers = packed.map((outcome) => {
    if (outcome.status === 'rejected') throw outcome.reason
    return outcome.value
  })
  const manifest: LayerManifest = { buildId, layers }
  // Last, so that whoever finds the id finds all that it stands for.
  await replaceFile(join(folder, manifestName(version, platformKey)), JSON.stringify(manifest, null, 2))
  await replaceFile(join(folder, buildIdFileName), `${buildId}\n`)
  return manifest
}

async function packLayer(
  { id, isShared, key, layOut }: LayerPlan,
  { folder, platformKey }: PackOptions,
): Promise<ManifestLayer> {
  const start = `${isShared ? 'any' : platformKey}-${id}-`
  const file = `${start}${key}${packedEnding}`
  const description = join(folder, `${file}.json`)
  // Written after the file that it describes. People empty caches.
  if (existsSync(description) && existsSync(join(folder, file)))
    return JSON.parse(await readFile(description, 'utf8')) as ManifestLayer

  const work = await makeWorkFolder(folder)
  try {
    const content = join(work, 'content')
    await mkdir(content)
    await layOut(content)
    const packed = join(work, file)
    const args = ['-czhf', file, '-C', 'content', ...(await readdir(content))]
    const run = await runExecFile(tarProgram(), args, packMs, { cwd: work })
    if (run.exitCode !== 0) {
      // On a full disk, each program complains in its own way. The first says why.
      const [complaint] = run.stderr.trim().split('\n')
      throw new Error(complaint?.slice(0, 300) || `exit code ${run.exitCode}`)
    }
    const files = await listFiles(content)
    const sizes = await Promise.all(files.map(async (path) => (await stat(path)).size))
    const layer: ManifestLayer = {
      id,
      present: true,
      file,
      key,
      sha256: await hashFile(packed),
      unpackedBytes: sizes.reduce((sum, size) => sum + size, 0),
      gzBytes: (await stat(packed)).size,
      fileCount: files.length,
    }
    // Else a power cut could leave the file's name without its content.
    await using written = await open(packed, 'r+')
    await written.sync()
    await written.close()
    await renameWhenFree(packed, join(folder, file))
    await removeOthers(folder, start, file)
    await replaceFile(description, JSON.stringify(layer))
    return layer
  } finally {
    await rm(work, { recursive: true, force: true })
  }
}

/** A hash of a folder's file names, contents and executable marks. */
export async function hashTree(folder: string): Promise<string> {
  const hash = createHash('sha256')
  for (const path of await listFiles(folder)) {
    const isProgram = ((await stat(path)).mode & 0o100) !== 0
    hash.update(`${relative(folder, path).replaceAll(sep, '/')}\0${isProgram}\0${await hashFile(path)}\n`)
  }
  return hash.digest('hex').slice(0, 16)
}

/** All files of a folder, also behind links. */
export async function listFiles(folder: string): Promise<string[]> {
  const names = (await readdir(folder)).toSorted()
  const found = await Promise.all(
    names.map(async (name) => {
      const path = join(folder, name)
      return (await stat(path)).isDirectory() ? listFiles(path) : [path]
    }),
  )
  return found.flat()
}

/** How many builds' layers stay in the folder. A connect may just be sending those of the build before. */
const keptBuilds = 2

async function removeOthers(folder: string, start: string, newest: string): Promise<void> {
  const names = (await readdir(folder)).filter(
    (name) => name.startsWith(start) && name.endsWith(packedEnding) && name !== newest,
  )
  const old = await Promise.all(names.map(async (name) => ({ name, at: (await stat(join(folder, name))).mtimeMs })))
  for (const { name } of old.toSorted((a, b) => b.at - a.at).slice(keptBuilds - 1)) {
    await rm(join(folder, `${name}.json`), { force: true })
    await rm(join(folder, name), { force: true })
  }
}

/** Makes a new folder to pack in, and deletes those that killed packers have left, each of some hundred MB. */
export async function makeWorkFolder(folder: string): Promise<string> {
  for (const name of await readdir(folder)) {
    const pid = /^\.packing-(\d+)-/.exec(name)?.[1]
    if (pid && !isPidTaken(Number(pid))) await rm(join(folder, name), { recursive: true, force: true })
  }
  return mkdtemp(join(folder, `.packing-${process.pid}-`))
}

export async function linkFile(source: string, path: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  // Windows lets only administrators link files.
  if (process.platform === 'win32' && !(await stat(source)).isDirectory()) await copyFile(source, path)
  else await symlink(source, path, 'junction')
}
