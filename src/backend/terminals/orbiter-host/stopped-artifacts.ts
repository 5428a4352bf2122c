/*
 * Reads the end of an Orbiter's error output, and deletes the logs, socket and session folder that
 * an ended Orbiter leaves. Deletion works in two passes: the end is proven and the paths are
 * resolved, then the record is read again, compared and proven ended once more before anything is
 * removed. The error output is logged just before its folder goes.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { openRegularFile } from '../runtimes/files.ts'
import { stderrFileName } from '../runtimes/session-folders.ts'
import { isSocketPathOfUser, removeSocket } from '../runtimes/socket-folders.ts'
import type { HostContext } from './host-context.ts'
import { isStopped } from './recovery-marks.ts'
import { findLogDirectory, findSessionDirectory, parseLogDirectory } from './session-directory.ts'
import { assertEnded } from './termination.ts'

const maxTailBytes = 65_536

export interface StderrTail {
  stderrTail: string
  /** Why the output could not be read. */
  stderrReadError?: string
}

/** The last lines that an Orbiter wrote about itself. Never fails. */
export async function readStderrTail(logDirectory: string, maxLines = 20): Promise<StderrTail> {
  // One instance for each call, compared by identity below, so that this case can't be confused
  // with another failure to open the file.
  const notAFile = new Error('NOT_A_FILE')
  try {
    const file = await openRegularFile(join(logDirectory, stderrFileName), () => {
      throw notAFile
    })
    try {
      const { size } = await file.stat()
      // Of a file with 70,000 bytes, reading starts at 4,464 and covers the last 65,536; a shorter
      // file is read from 0.
      const start = Math.max(0, size - maxTailBytes)
      const { buffer, bytesRead } = await file.read(Buffer.alloc(size - start), 0, size - start, start)
      const lines = buffer.toString('utf8', 0, bytesRead).split('\n')
      // The cut may fall inside a line or even a character, so the first piece is dropped. An
      // output without a line break in that range therefore gives an empty tail.
      if (start > 0) lines.shift()
      while (lines.at(-1) === '') lines.pop()
      // With `Infinity`, as passed below, the slice keeps every line that was read.
      return { stderrTail: lines.slice(-maxLines).join('\n') }
    } finally {
      await file.close()
    }
  } catch (err) {
    // A missing file counts as no output, not as a read error.
    if (codeOf(err) === 'ENOENT') return { stderrTail: '' }
    return { stderrTail: '', stderrReadError: err === notAFile ? 'NOT_A_FILE' : (codeOf(err) ?? 'UNKNOWN') }
  }
}

/** Members of a record that must not change while the folders of its Orbiter are looked at. */
const factsOf = (record: OrbiterSessionRecord) =>
  JSON.stringify([record.incarnationId, record.logDirectory, record.endpoint, record.orbiter, record.agent])

/** Deletes what an Orbiter leaves on the disk, once it is proven gone. */
export async function removeStoppedArtifacts(
  context: HostContext,
  readRecord: () => OrbiterSessionRecord | undefined,
  { sessionDirectory: withSession = false }: { sessionDirectory?: boolean } = {},
): Promise<void> {
  const { logger, sockets } = context
  const record = readRecord()
  if (!record?.logDirectory) return
  await assertEnded(context, record)
  // With a host bridge, dead local processes are not enough: everything stays until the record is
  // marked as stopped.
  if (record.hostBridge && !isStopped(record)) return

  const { sessionId, incarnationId, endpoint, logDirectory } = record
  const logs = await findLogDirectory(logDirectory)
  // A socket inside the session folder needs no removal of its own; only one in a separate socket
  // folder does.
  const isOwnSocket = endpoint.startsWith(parseLogDirectory(logDirectory).sessionDirectory)
  const socket = !isOwnSocket && process.platform !== 'win32' && (await isSocketPathOfUser(endpoint, sockets))
  const session = withSession && isStopped(record) ? await findSessionDirectory(logDirectory) : undefined
  if (!logs && !socket && !session) return

  // The record may have changed during the awaits above, for instance to a new incarnation, whose
  // folders must not be deleted on the strength of the old one's end.
  const current = readRecord()
  if (!current || factsOf(current) !== factsOf(record)) {
    throw new Error('Orbiter session changed while validating its log directory')
  }
  await assertEnded(context, current)
  if (logs) {
    logger.info("orbiter: removing a stopped orbiter's logs", {
      sessionId,
      incarnationId,
      orbiterPid: record.orbiter.pid,
      agentPid: record.agent?.pid ?? null,
      runtimeRefs: record.runtimeRefs,
      ...(await readStderrTail(logs, Infinity)),
    })
    await rm(logs, { recursive: true, force: true })
  }
  // A failure here is only logged, so the session folder below is still removed, whereas a failure
  // to delete logs or session rejects.
  if (socket) {
    await removeSocket(endpoint, sockets).catch((err: unknown) =>
      logger.warn("orbiter: kept a stopped orbiter's socket folder", { err, sessionId }),
    )
  }
  if (session) await rm(session, { recursive: true, force: true })
}
