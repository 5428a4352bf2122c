import {
  constants,
  accessSync,
  closeSync,
  existsSync,
  fstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  readSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { basename, join } from 'node:path'
import { compareVersions } from '#common/text/version-order.ts'
import { hashFile } from '#backend/foundation/files/hash-file.ts'
import { renameWhenFree, renameWhenFreeSync } from '#backend/foundation/files/rename-when-free.ts'
import { isPidTaken } from '#backend/foundation/processes/is-pid-taken.ts'
import { runExecFile } from '#backend/foundation/processes/run-program.ts'
import { tarProgram } from '#backend/foundation/processes/windows-system-program.ts'
import { currentLinkName, versionsFolderName, type Release } from './release.ts'
import { requireRoom } from './room.ts'

/** Why no other version can be put in the place of this one. */
export type Obstacle = 'read-only'

/** A package whose bytes are those that the maker announced. */
export interface KnownPackage {
  version: string
  sha256: string
}

/** Unpacking takes seconds; a slow disk may need minutes. */
const unpackMs = 10 * 60_000
const trialMs = 60_000
/** Twice as long as an agent runs without Orvane. */
const keptMs = 14 * 24 * 60 * 60_000
const packageMark = 'package.sha256'
/** Orvanes with data folders of their own may share an installation, and unpack the same version at once. */
const unfinished = '.new-'

const isWindows = process.platform === 'win32'

/**
 * The versions of an installed Orvane. Each gets a folder of its own, which appears whole, and nothing but the link `current`
 * ever changes: whatever ends this program, a version that starts is there.
 */
export function openInstallation({ root, version: running }: Release) {
  const versions = join(root, versionsFolderName)
  const link = join(root, currentLinkName)
  const folderOf = (version: string) => join(versions, version)
  const currentVersion = () => basename(readlinkSync(link))
  const isNeeded = (version: string) => version === running || version === currentVersion()
  /** Deletes what programs left behind that were ended while they unpacked. */
  const removeUnfinished = () => {
    for (const name of readdirSync(versions).filter((each) => each.startsWith(unfinished))) {
      const pid = /^\.new-(\d+)-/.exec(name)?.[1]
      if (!pid || !isPidTaken(Number(pid))) rmSync(join(versions, name), { recursive: true, force: true })
    }
  }
  const has = ({ version, sha256 }: KnownPackage) => {
    const mark = join(folderOf(version), packageMark)
    return existsSync(mark) && readFileSync(mark, 'utf8') === sha256
  }

  return {
    has,
    versions,
    findObstacle(): Obstacle | null {
      try {
        for (const folder of [root, versions]) accessSync(folder, constants.W_OK)
        return null
      } catch {
        return 'read-only'
      }
    },

    /** Unpacks a version beside the others, once it has proven that it starts here. */
    async add(file: string, known: KnownPackage, signal?: AbortSignal): Promise<void> {
      if (has(known)) return
      if ((await hashFile(file)) !== known.sha256) throw new Error('The downloaded update is damaged.')
      signal?.throwIfAborted()
      removeUnfinished()
      const work = join(versions, `${unfinished}${process.pid}-${known.version}`)
      rmSync(work, { recursive: true, force: true })
      const needs = [{ folder: versions, bytes: readUnpackedBytes(file) }]
      await requireRoom(needs)
      mkdirSync(work)
      try {
        await run(tarProgram(), ['-xzf', file, '--no-same-owner', '-C', work], unpackMs, signal)
        const unpacked = join(work, 'orvane', versionsFolderName, known.version)
        await tryVersion(unpacked, known.version, signal)
        writeFileSync(join(unpacked, packageMark), known.sha256)
        // Else a power cut could leave the folder's name without its files.
        if (!isWindows) await run('sync', [], unpackMs, signal)
        if (has(known)) return
        // One that was unpacked from another package of the same version.
        if (!isNeeded(known.version)) rmSync(folderOf(known.version), { recursive: true, force: true })
        await renameWhenFree(unpacked, folderOf(known.version))
      } catch (err) {
        rmSync(work, { recursive: true, force: true })
        signal?.throwIfAborted()
        // Others write, too. A full disk makes each program complain in its own way, for each file.
        await requireRoom(needs)
        throw err
      } finally {
        rmSync(work, { recursive: true, force: true })
      }
    },

    /** Lets new starts take that version, or a newer one. Programs that run are not disturbed: their folders stay. */
    switchTo(version: string): void {
      const previous = currentVersion()
      // Another Orvane may have brought a newer one meanwhile, and has changed its data with it.
      if (compareVersions(previous, version) >= 0) return
      const next = `${link}.next`
      rmSync(next, { force: true })
      symlinkSync(isWindows ? folderOf(version) : join(versionsFolderName, version), next, 'junction')
      // Windows renames nothing over a folder link.
      if (isWindows) rmSync(link, { recursive: true, force: true })
      renameWhenFreeSync(next, link)
      // Tells since when it is not started any more.
      utimesSync(folderOf(previous), new Date(), new Date())
    },

    /**
     * Removes versions that nobody needs. The previous one stays, so that a person can go back; so does every one from which a
     * program or an agent may still run.
     */
    async removeOld(isInUse: (folder: string) => Promise<boolean>, now = Date.now()): Promise<string[]> {
      removeUnfinished()
      const names = readdirSync(versions)
      const others = names
        .filter((name) => !name.startsWith(unfinished) && !isNeeded(name))
        .map((name) => ({ name, replacedAt: statSync(folderOf(name)).mtimeMs }))
        .toSorted((a, b) => b.replacedAt - a.replacedAt)
      const removed: string[] = []
      for (const { name, replacedAt } of others.slice(1)) {
        if (now - replacedAt < keptMs || (await isInUse(folderOf(name)))) continue
        rmSync(folderOf(name), { recursive: true, force: true })
        removed.push(name)
      }
      return removed
    },
  }
}

/** The unpacked size that a gzip file notes at its end, up to 4 GB. */
function readUnpackedBytes(file: string): number {
  const opened = openSync(file, 'r')
  try {
    const end = Buffer.alloc(4)
    readSync(opened, end, 0, 4, Math.max(0, fstatSync(opened).size - 4))
    return end.readUInt32LE()
  } finally {
    closeSync(opened)
  }
}

/** A package for another system, or one that lacks a part, must never become the version that starts. */
async function tryVersion(folder: string, version: string, signal?: AbortSignal): Promise<void> {
  const node = join(folder, 'bin', isWindows ? 'node.exe' : 'node')
  const answer = (await run(node, [join(folder, 'app/main.js'), '--version'], trialMs, signal)).trim()
  if (answer !== version) throw new Error(`The update names itself ${answer || 'nothing'} and not ${version}.`)
}

async function run(program: string, args: string[], timeoutMs: number, signal?: AbortSignal): Promise<string> {
  const { exitCode, stdout, stderr } = await runExecFile(program, args, timeoutMs, signal ? { signal } : {})
  if (exitCode !== 0) {
    // There may be one for each file. The first says why.
    const [complaint] = stderr.trim().split('\n')
    throw new Error(`${basename(program)} failed: ${complaint?.slice(0, 300) || `exit code ${exitCode}`}`)
  }
  return stdout
}
