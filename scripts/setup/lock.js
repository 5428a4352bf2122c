import { linkSync, mkdirSync, readFileSync, rmSync, unlinkSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

/**
 * Runs one job at a time among all processes that name the same lock file. A lock whose owner has died is taken over.
 * @template T
 * @param {string} file
 * @param {() => Promise<T>} job
 * @returns {Promise<T>}
 */
export async function withLock(file, job) {
  mkdirSync(dirname(file), { recursive: true })
  let told = false
  while (!take(file)) {
    const owner = read(file)
    if (owner && !isAlive(Number(owner))) {
      removeStale(file, owner)
    } else {
      if (!told && owner) console.error(`Waiting for process ${owner}, which is setting up this folder (${file}).`)
      told ||= owner !== ''
      await sleep(100)
    }
  }
  try {
    return await job()
  } finally {
    unlinkSync(file)
  }
}

/** The file appears with its content, so that nobody ever reads a lock without an owner. */
function take(/** @type {string} */ file) {
  const own = `${file}.${process.pid}`
  writeFileSync(own, String(process.pid))
  try {
    linkSync(own, file)
    return true
  } catch (err) {
    if (codeOf(err) === 'EEXIST') return false
    throw err
  } finally {
    unlinkSync(own)
  }
}

/** Several may find the same dead owner: only the one that holds the guard removes it, and nobody else's lock with it. */
function removeStale(/** @type {string} */ file, /** @type {string} */ deadOwner) {
  const guard = `${file}.takeover`
  if (!take(guard)) {
    const holder = read(guard)
    if (holder && !isAlive(Number(holder))) rmSync(guard, { force: true })
    return
  }
  try {
    if (read(file) === deadOwner) unlinkSync(file)
  } finally {
    rmSync(guard, { force: true })
  }
}

function read(/** @type {string} */ file) {
  try {
    return readFileSync(file, 'utf8')
  } catch (err) {
    if (codeOf(err) === 'ENOENT') return ''
    throw err
  }
}

function isAlive(/** @type {number} */ pid) {
  try {
    process.kill(pid, 0)
    return true
  } catch (err) {
    return codeOf(err) === 'EPERM'
  }
}

const codeOf = (/** @type {unknown} */ err) => /** @type {NodeJS.ErrnoException} */ (err).code
