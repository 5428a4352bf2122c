import { randomBytes, randomUUID } from 'node:crypto'
import { copyFile, mkdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { parseJson } from '#common/json/read.ts'
import { codeOf, isMissing, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { isPidTaken } from '#backend/foundation/processes/is-pid-taken.ts'
import { hasUnreadableRecords, parseProfilesState, stateFileName, type ProfilesState } from './profiles-state.ts'

export interface LockedUpdateOptions {
  /** Hears where content that could not be read was copied to before the file was replaced. */
  onSetAside: (copy: string) => void
  now?: () => number
  /** A lock that is older is taken over even while its owner lives: an update takes milliseconds. */
  staleLockMs?: number
  retryDelay?: () => number
}

/** A folder. Whoever took it away from its owner has also taken the file that the owner was to move into place. */
interface Lock {
  token: string
  /** Becomes the state file. */
  temporary: string
}

const lockName = `${stateFileName}.lock`
const defaultStaleLockMs = 10_000
/** Instances that wait for each other must not come back all at once. */
const defaultRetryDelay = () => 5 + Math.random() * 20

/**
 * Reads, changes and writes the state file as the only writer of all instances, and answers what was written. `mutate`
 * runs again when the lock was taken over meanwhile, as after a sleep of the computer.
 */
export async function updateJsonFileLocked(
  root: string,
  mutate: (state: ProfilesState) => ProfilesState,
  options: LockedUpdateOptions,
): Promise<ProfilesState> {
  await mkdir(root, { recursive: true, mode: 0o700 })
  for (;;) {
    const lock = await acquireLock(root, options)
    try {
      const state = mutate(await readForUpdate(root, options))
      if (await commit(root, lock, state)) return state
    } finally {
      if ((await readOwner(root)) === lock.token) await removeLock(root)
    }
  }
}

async function acquireLock(root: string, options: LockedUpdateOptions): Promise<Lock> {
  const { now = Date.now, staleLockMs = defaultStaleLockMs, retryDelay = defaultRetryDelay } = options
  for (;;) {
    const lock = await tryLock(root)
    if (lock) return lock
    if (await isStale(root, now() - staleLockMs)) await removeLock(root)
    else await wait(retryDelay())
  }
}

async function tryLock(root: string): Promise<Lock | undefined> {
  const folder = join(root, lockName)
  const token = `${process.pid} ${randomUUID()}`
  const temporary = join(folder, `${stateFileName}.${process.pid}.${randomBytes(4).toString('hex')}.tmp`)
  try {
    await mkdir(folder, { mode: 0o700 })
    await writeFile(join(folder, 'owner'), token, { flag: 'wx' })
    await writeFile(temporary, '', { mode: 0o600, flag: 'wx' })
  } catch (err) {
    // Missing: somebody took the new folder for an old one. Windows refuses a name while its last bearer goes.
    const isTaken = ['EEXIST', 'ENOENT'].includes(codeOf(err) ?? '') || process.platform === 'win32'
    if (!isTaken) throw err
    return undefined
  }
  // Both files lie in the same folder only if the owner is still the one of the first.
  return (await readOwner(root)) === token ? { token, temporary } : undefined
}

const readOwner = (root: string) => unlessMissing(readFile(join(root, lockName, 'owner'), 'utf8'))

async function isStale(root: string, oldest: number): Promise<boolean> {
  const [folder, owner] = await Promise.all([unlessMissing(stat(join(root, lockName))), readOwner(root)])
  return !!folder && (folder.mtimeMs < oldest || (!!owner && !isPidTaken(Number.parseInt(owner, 10))))
}

/** Removes the lock, under another name first, so that it is there whole or not at all. */
async function removeLock(root: string): Promise<void> {
  const removed = join(root, `${lockName}.${randomUUID()}`)
  try {
    await rename(join(root, lockName), removed)
  } catch (err) {
    // On Windows a file that somebody reads holds its folder; the next try succeeds.
    if (isMissing(err) || process.platform === 'win32') return
    throw err
  }
  await rm(removed, { recursive: true, force: true })
}

/**
 * Reads the file for an update. Only an absent one is empty: whatever else can't be read is kept beside it, since the
 * update replaces the file.
 */
async function readForUpdate(
  root: string,
  { onSetAside, now = Date.now }: LockedUpdateOptions,
): Promise<ProfilesState> {
  const file = join(root, stateFileName)
  const text = await unlessMissing(readFile(file, 'utf8'))
  const stored = text === undefined ? {} : parseJson(text)
  if (hasUnreadableRecords(stored)) {
    const copy = join(root, `profiles.unreadable-${new Date(now()).toISOString().replaceAll(':', '-')}.json`)
    await copyFile(file, copy)
    onSetAside(copy)
  }
  return parseProfilesState(stored)
}

/** False when the lock is no longer ours. */
async function commit(root: string, { temporary }: Lock, state: ProfilesState): Promise<boolean> {
  try {
    await writeFile(temporary, `${JSON.stringify(state, null, 2)}\n`, { flag: 'r+', flush: true })
    await rename(temporary, join(root, stateFileName))
    return true
  } catch (err) {
    if (isMissing(err)) return false
    throw err
  }
}
