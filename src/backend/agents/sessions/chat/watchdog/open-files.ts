import { readdir, readlink, realpath, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { codeOf } from '#backend/foundation/files/error-codes.ts'

/** Where processes and their open files are looked up. */
export interface ProcessFileSystem {
  readdir(path: string): Promise<string[]>
  readlink(path: string): Promise<string>
  realpath(path: string): Promise<string>
  stat(path: string): Promise<{ uid: number }>
}

const maxScannedAtOnce = 16

/** Which of these files some process holds open; null when not every process could be asked, as on all but Linux. */
export async function findOpenFiles(
  paths: readonly string[],
  fs: ProcessFileSystem = { readdir, readlink, realpath, stat },
): Promise<Set<string> | null> {
  const processes = await fs.readdir('/proc').then(
    (names) => names.filter((name) => /^\d+$/.test(name)),
    () => null,
  )
  if (!processes) return null
  const asked = Map.groupBy(paths, (path) => path)
  // Descriptors name a file by its real place. The file itself may be deleted, its folder hardly is.
  for (const path of new Set(paths)) {
    const folder = await fs.realpath(dirname(path)).catch(() => dirname(path))
    const place = join(folder, basename(path))
    if (place !== path) asked.set(place, [...(asked.get(place) ?? []), path])
  }

  const open = new Set<string>()
  const note = (target: string) => asked.get(target)?.forEach((path) => open.add(path))
  let isComplete = true
  // All workers take from the same list.
  const waiting = processes.values()
  const work = async () => {
    for (const pid of waiting) if (!(await scanProcess(pid, note, fs))) isComplete = false
  }
  await Promise.all(Array.from({ length: Math.min(maxScannedAtOnce, processes.length) }, work))
  return isComplete ? open : null
}

const hasVanished = (err: unknown) => ['ENOENT', 'ESRCH'].includes(codeOf(err) ?? '')
const isForbidden = (err: unknown) => ['EACCES', 'EPERM'].includes(codeOf(err) ?? '')

/** Notes the open files of a process. False when it may hold files open that were not seen. */
async function scanProcess(pid: string, note: (target: string) => void, fs: ProcessFileSystem): Promise<boolean> {
  const folder = `/proc/${pid}/fd`
  let descriptors: string[]
  try {
    descriptors = await fs.readdir(folder)
  } catch (err) {
    return hasVanished(err) || (isForbidden(err) && belongsToOther(pid, fs))
  }
  let isComplete = true
  for (const descriptor of descriptors) {
    try {
      const target = await fs.readlink(`${folder}/${descriptor}`)
      note(target.replace(/ \(deleted\)$/, ''))
    } catch (err) {
      if (isForbidden(err)) break
      if (!hasVanished(err)) isComplete = false
    }
  }
  return isComplete
}

/** Whether a process belongs to another user, and so is not our agents' work. */
async function belongsToOther(pid: string, fs: ProcessFileSystem): Promise<boolean> {
  try {
    const owners = await Promise.all([`/proc/${pid}`, `/proc/${pid}/fd`].map((path) => fs.stat(path)))
    return owners.some(({ uid }) => uid !== process.getuid?.())
  } catch (err) {
    return hasVanished(err)
  }
}
