// oxlint-disable-next-line no-restricted-imports -- only Windows copies, and drops no locks by it
import { copyFile, lstat, readdir, readlink, stat, symlink, unlink } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { readOutsideFile } from '#backend/foundation/files/outside-files.ts'
import type { SharedEntry } from '#backend/agents/adapters/members/account-homes.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/** An account's home, and the normal home whose entries it shares. */
export interface HomePair {
  own: string
  normal: string
}

/** What lies at a path; undefined when nothing does. A link is not followed. */
export const entryAt = (path: string) => lstat(path).catch(() => undefined)

export const backupPathOf = (path: string) => `${path}.backup-${new Date().toISOString().replaceAll(':', '-')}`
export const isBackupOf = (path: string, backup: string) => backup.startsWith(`${path}.backup-`)

/**
 * Links an entry of an account's home to the shared one. `own-copy`: the account has a real file or folder of the name,
 * which is never touched.
 */
export async function linkSharedEntry(
  homes: HomePair,
  { name, kind }: SharedEntry,
  logger: ScopedLogger,
): Promise<'linked' | 'own-copy' | 'not-linked'> {
  const [own, shared] = [join(homes.own, name), join(homes.normal, name)]
  if (!(await stat(shared).catch(() => undefined))) return 'not-linked'
  const present = await entryAt(own)
  if (present && !present.isSymbolicLink()) return 'own-copy'
  try {
    if (present && resolve(dirname(own), await readlink(own)) === resolve(shared)) return 'linked'
    if (present) await unlink(own)
    await symlink(shared, own, kind)
    return 'linked'
  } catch (err) {
    if (process.platform !== 'win32' || codeOf(err) !== 'EPERM') {
      logger.warn('sandbox: shared entry symlink failed', { entry: name, err })
      return 'not-linked'
    }
  }
  try {
    await (kind === 'dir' ? symlink(shared, own, 'junction') : copyFile(shared, own))
    return 'linked'
  } catch (err) {
    logger.warn('sandbox: shared entry link fallback failed', { entry: name, err })
    return 'not-linked'
  }
}

/** Whether the account has its own copy of a shared entry, and that is not what the normal home has. */
export async function hasDrifted(homes: HomePair, name: string): Promise<boolean> {
  const [own, shared] = [join(homes.own, name), join(homes.normal, name)]
  const present = await entryAt(own)
  if (!present || present.isSymbolicLink() || !(await entryAt(shared))) return false
  return !(await isSameTree(own, shared).catch(() => false))
}

async function isSameTree(a: string, b: string): Promise<boolean> {
  const [first, second] = await Promise.all([lstat(a), stat(b)])
  if (first.isFile()) {
    const read = (path: string) => readOutsideFile(path, { maxBytes: first.size })
    return second.isFile() && first.size === second.size && (await read(a)).equals(await read(b))
  }
  if (first.isSymbolicLink()) return (await readlink(a)) === (await readlink(b))
  const [names, others] = await Promise.all([readdir(a), readdir(b)])
  if (names.length !== others.length) return false
  for (const name of names) if (!(await isSameTree(join(a, name), join(b, name)))) return false
  return true
}
