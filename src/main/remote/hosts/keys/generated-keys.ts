import { createHash } from 'node:crypto'
import { chmod, mkdir, mkdtemp, readFile, rename, rm } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { defaultSshPort } from '#common/remote/connection-kinds.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { CleanupOutcome } from '#common/remote/cleanup-report.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { isMissing, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { runSsh, type RunSsh } from '#backend/remote/ssh/run-ssh.ts'
import { renameWithBackup, type FileMove } from './rename-with-backup.ts'

/** The account on a host that a key opens. */
export type KeyTarget = Pick<ConnectionConfig, 'sshHost' | 'sshPort' | 'sshUser'>

/** Where keys are made, and for whom. */
export interface KeyHome {
  home: string
  /** The id of this computer and profile. */
  desktopId: string
}

/** A pair that waits in a folder of its own until the host accepts it. */
export interface GeneratedSshKey {
  tmpPrivatePath: string
  tmpPublicPath: string
  proposedPrivatePath: string
  /** The line for `authorized_keys`. */
  publicKey: string
  /** Moves the pair to where it stays. */
  finalize(): Promise<{ privatePath: string; publicPath: string }>
  discard(): Promise<void>
}

const keygenLimitMs = 15_000
const generatedName = /^id_ed25519_orvane_[\da-f]{8}$/

export const isGeneratedKeyPath = (path: string, home: string): boolean =>
  dirname(resolve(path)) === join(home, '.ssh') && generatedName.test(basename(path))

/**
 * The comment by which the key is found again in the host's `authorized_keys`, where other desktops have keys for the
 * same account. It has no white space, so that it is the last word of its line.
 */
export function keyCommentOf(
  { sshHost = '', sshPort = defaultSshPort, sshUser }: KeyTarget,
  desktopId: string,
): string {
  const account = `${sshUser ? `${sshUser}@` : ''}${sshHost.toLowerCase()}:${sshPort}`
  return commentPrefix(desktopId) + account.replace(/[^\w.:@%-]/g, '_')
}

const commentPrefix = (desktopId: string) => `orvane:${desktopId}:`

function proposeName({ sshHost, sshPort = defaultSshPort, sshUser = '' }: KeyTarget): string {
  const digest = createHash('sha256').update(`${sshHost}:${sshPort}:${sshUser}`).digest('hex')
  return `id_ed25519_orvane_${digest.slice(0, 8)}`
}

export async function generateSshKey(
  target: KeyTarget,
  { home, desktopId }: KeyHome,
  { exec = runSsh, isWindows = process.platform === 'win32' }: { exec?: RunSsh; isWindows?: boolean } = {},
): Promise<GeneratedSshKey> {
  if (!target.sshHost?.trim()) throw new Error('generateSshKey: host is required')
  const folder = join(home, '.ssh')
  await mkdir(folder, { recursive: true, mode: 0o700 })
  // Not every file system has modes.
  await chmod(folder, 0o700).catch(() => {})
  const tmpFolder = await mkdtemp(join(folder, '.orvane-keygen-'))
  const discard = () => rm(tmpFolder, { recursive: true, force: true })
  const tmpPrivatePath = join(tmpFolder, 'id')
  const tmpPublicPath = `${tmpPrivatePath}.pub`
  try {
    const args = ['-t', 'ed25519', '-N', '', '-C', keyCommentOf(target, desktopId), '-f', tmpPrivatePath]
    const { exitCode, stderr } = await exec('ssh-keygen', args, { timeoutMs: keygenLimitMs })
    if (exitCode !== 0) throw new Error(`ssh-keygen failed (exit=${exitCode}): ${stderr.trim() || 'no stderr'}`)
    const publicKey = (
      await readFile(tmpPublicPath, 'utf8').catch((cause: unknown) => {
        throw new Error('ssh-keygen produced no public key file', { cause })
      })
    ).trim()

    const proposedPrivatePath = join(folder, proposeName(target))
    let isFinal = false
    return {
      tmpPrivatePath,
      tmpPublicPath,
      proposedPrivatePath,
      publicKey,
      async finalize() {
        if (isFinal) throw new Error('generateSshKey.finalize: already finalized')
        isFinal = true
        const publicPath = `${proposedPrivatePath}.pub`
        const moves: FileMove[] = [
          { from: tmpPrivatePath, to: proposedPrivatePath },
          { from: tmpPublicPath, to: publicPath },
        ]
        if (isWindows) await renameWithBackup(moves)
        else for (const { from, to } of moves) await rename(from, to)
        await discard()
        return { privatePath: proposedPrivatePath, publicPath }
      },
      discard,
    }
  } catch (err) {
    await discard()
    throw err
  }
}

/** Deletes a key that this profile made, and no other: programs of this computer may rely on any other one. */
export async function removeGeneratedSshKey(
  config: ConnectionConfig,
  { home, desktopId }: KeyHome,
): Promise<CleanupOutcome> {
  if (!config.sshIdentityFile || !isGeneratedKeyPath(config.sshIdentityFile, home)) return { status: 'skipped' }
  const path = resolve(config.sshIdentityFile)
  const publicPath = `${path}.pub`
  try {
    const publicKey = await unlessMissing(readFile(publicPath, 'utf8'))
    const comment = publicKey?.trim().split(/\s+/).at(-1)
    if (comment !== undefined && !comment.startsWith(commentPrefix(desktopId))) return { status: 'skipped' }
    const [hadPrivate, hadPublic] = [await removeIfThere(path), await removeIfThere(publicPath)]
    if (!hadPrivate && !hadPublic) return { status: 'not-found' }
    return hadPublic
      ? { status: 'ok' }
      : { status: 'ok', warning: `Removed ${path}; matching public key was already missing.` }
  } catch (err) {
    return { status: 'failed', warning: `Failed to remove generated SSH key ${path}: ${errorMessage(err)}` }
  }
}

const removeIfThere = (path: string) =>
  rm(path).then(
    () => true,
    (err: unknown) => {
      if (isMissing(err)) return false
      throw err
    },
  )
