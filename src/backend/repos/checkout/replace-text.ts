// oxlint-disable-next-line no-restricted-imports -- only a file that it creates is opened
import { mkdir, open, writeFile } from 'node:fs/promises'
import { posix } from 'node:path'
import { readOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { broughtOf } from './late-words.ts'
import { byteName } from './place.ts'
import { factsOf, placeOf, statsOf, swapFiles, type Swap } from './swap-files.ts'

export interface NewText {
  /** What the file has to have still. */
  before: Buffer
  after: string
}

/** Undefined where the file has changed. `folder`: of a change; keeps the old file. */
export async function replaceText(
  { root, folder }: Pick<Swap, 'root' | 'folder'>,
  name: string,
  prepare: () => Promise<NewText>,
): Promise<Swap | undefined> {
  const path = byteName(name)
  const [target, ready] = [placeOf(root, path), placeOf(`${folder}/next`, path)]
  const there = statsOf(target)
  if (!there?.isFile()) return undefined
  const { before, after } = await prepare()
  await mkdir(placeOf(`${folder}/next`, posix.dirname(path)), { recursive: true })
  {
    await using file = await open(ready, 'wx', 0o600)
    await file.writeFile(after)
    // Where a server works as root, the person's own programs must still be able to write the file. Others may only keep its
    // group, if that.
    const [uid, gid] = [Number(there.uid), Number(there.gid)]
    await file.chown(uid, gid).catch(() => file.chown(-1, gid).catch(() => {}))
    await file.chmod(Number(there.mode) & 0o7777)
    await file.sync()
  }
  // Late words are told by what both texts came from.
  await writeFile(broughtOf(folder, 0), before)
  // Flushing can take long, and an agent may have written the file meanwhile.
  const now = statsOf(target)
  if (!now?.isFile() || now.size !== BigInt(before.length)) return undefined
  if (!before.equals(await readOutsideFile(`${root}/${name}`, { maxBytes: Number.MAX_SAFE_INTEGER }))) return undefined
  const steps = [{ path, seen: factsOf(now), next: factsOf(statsOf(ready)!) }]
  const swap = { root, folder, steps, time: Date.now() }
  return 'stats' in swapFiles(swap) ? swap : undefined
}
