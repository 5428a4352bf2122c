import { randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { replacePrivateFileSync } from '#backend/foundation/files/replace-file.ts'
import {
  acquireBackendDatabaseLock,
  BackendDatabaseOwnedError,
  isBackendDatabaseLocked,
} from '#backend/storage/backend-lock.ts'
import { DataFolderError, explainOpenFailure } from '#backend/storage/storage-failures.ts'

/** How long a start waits for a running instance that is itself just starting or ending. */
const handOverMs = 10_000
const answerMs = 2_000
const retryMs = 100
const outcomePath = '/outcome'
const endingStatus = 503

interface CommandLine {
  argv: string[]
  cwd: string
}

/**
 * What another start asks of the running instance. Whoever waits for the outcome hears when this settles. An instance that
 * is `ending` takes nothing on, and the other start waits to take its place. One that can't show itself has something to
 * `say` in the other's terminal.
 */
export type SecondStart = (argv: string[], cwd: string) => Promise<unknown> | 'ending' | { say: string } | undefined

/** Either we own the folder, or its owner has taken over our command line, and may have said something. */
export type InstanceClaim = { is: 'ours' } | { is: 'handed over'; said: string }

/**
 * Whoever gets the folder owns it until the process ends. A lock decides, since an address may outlive its instance.
 *
 * Throws `DataFolderError` when the folder can't be written, or its owner doesn't answer.
 */
export async function claimInstance(
  folder: string,
  ours: CommandLine,
  onSecondStart: SecondStart,
): Promise<InstanceClaim> {
  try {
    return await claimOrHandOver(folder, ours, onSecondStart)
  } catch (err) {
    throw explainOpenFailure(err, { dataDir: folder, databasePath: join(folder, 'instance.backend-lock') })
  }
}

async function claimOrHandOver(folder: string, ours: CommandLine, onSecondStart: SecondStart): Promise<InstanceClaim> {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const addressFile = addressFileOf(folder)
  for (let giveUpAt = Date.now() + handOverMs; Date.now() < giveUpAt; await wait(retryMs)) {
    const lock = takeLock(join(folder, 'instance'))
    if (lock) {
      rmSync(addressFile, { force: true })
      const server = await listenForStarts(addressFile, onSecondStart)
      server.once('close', lock.release)
      return { is: 'ours' }
    }
    const answer = await handOver(addressFile, ours)
    if (answer.is === 'handed over') return answer
    if (answer.is === 'ending') giveUpAt = Date.now() + handOverMs
  }
  throw new DataFolderError('Orvane is running already but does not answer. End it and start Orvane again.')
}

/** Whether an instance has the folder, also while that is still starting, and until its process has ended. */
export const isInstanceRunning = (folder: string): boolean => isBackendDatabaseLocked(join(folder, 'instance'))

/**
 * Hands arguments to the instance of a folder, as a second start would, but quicker and without ever starting one. With
 * `outcome` it settles only once the instance has done what they ask. False when none took them, or it ended over them.
 */
export const sendToInstance = async (
  folder: string,
  args: readonly string[],
  { outcome }: { outcome?: AbortSignal } = {},
): Promise<boolean> =>
  (await handOver(addressFileOf(folder), { argv: ['', '', ...args], cwd: process.cwd() }, outcome)).is === 'handed over'

const addressFileOf = (folder: string) => join(folder, 'instance.json')

function takeLock(path: string): { release: () => void } | null {
  try {
    const lock = acquireBackendDatabaseLock(path, { waitMs: 0 })
    return { release: () => lock.release() }
  } catch (err) {
    if (err instanceof BackendDatabaseOwnedError) return null
    throw err
  }
}

/** Listens for other starts. Only who can read the private file knows the port and the secret. */
async function listenForStarts(addressFile: string, onSecondStart: SecondStart) {
  const secret = randomBytes(32).toString('base64url')
  const server = createServer((request, response) => {
    const waits = request.url === `/${secret}${outcomePath}`
    if (!waits && request.url !== `/${secret}`) {
      response.writeHead(403).end()
      return
    }
    json(request).then(
      async (theirs) => {
        const { argv, cwd } = theirs as CommandLine
        const work = onSecondStart(argv, cwd)
        if (work === 'ending') return void response.writeHead(endingStatus).end()
        if (work && 'say' in work) return void response.end(work.say)
        if (waits) await work
        response.writeHead(204).end()
      },
      () => response.writeHead(400).end(),
    )
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', resolve)
  })
  server.unref()
  const { port } = server.address() as AddressInfo
  replacePrivateFileSync(addressFile, JSON.stringify({ port, secret }))
  return server
}

async function handOver(
  addressFile: string,
  ours: CommandLine,
  outcome?: AbortSignal,
): Promise<{ is: 'handed over'; said: string } | { is: 'ending' | 'unanswered' }> {
  try {
    const { port, secret } = JSON.parse(readFileSync(addressFile, 'utf8')) as { port: number; secret: string }
    const answer = await fetch(`http://127.0.0.1:${port}/${secret}${outcome ? outcomePath : ''}`, {
      method: 'POST',
      body: JSON.stringify(ours),
      signal: outcome ?? AbortSignal.timeout(answerMs),
    })
    if (answer.status === endingStatus) return { is: 'ending' }
    return answer.ok ? { is: 'handed over', said: await answer.text() } : { is: 'unanswered' }
  } catch {
    // It is just starting or has ended: the next try tells.
    return { is: 'unanswered' }
  }
}
