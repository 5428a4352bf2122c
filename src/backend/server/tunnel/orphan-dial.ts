import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseJson, recordOf } from '#common/json/read.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { probeProcessIdentity } from '#backend/foundation/processes/identity.ts'
import type { RelayDialer } from '#backend/remote/ssh/relay-dialer.ts'

/**
 * Ends an `ssh` that has outlived its back end. It would otherwise go on forwarding the public address to a port that
 * any program may take. So each dial is noted, and the next back end ends the process that it finds.
 */
export function guardAgainstOrphans(dialer: RelayDialer, dataDir: string, logger: ScopedLogger) {
  const path = join(dataDir, 'tunnel', 'ssh-process.json')
  let ending: Promise<void> | undefined

  async function readStartIdentity(pid: number) {
    const probe = await probeProcessIdentity(pid)
    return probe.status === 'found' ? probe.identity.startIdentity : undefined
  }

  async function end() {
    try {
      const { pid, startIdentity } = recordOf(parseJson(readFileSync(path, 'utf8'))) ?? {}
      if (typeof pid !== 'number' || !startIdentity || (await readStartIdentity(pid)) !== startIdentity) return
      process.kill(pid)
      logger.info('tunnel: ended the connection that an earlier run left behind', { pid })
    } catch (err) {
      if (!isMissing(err)) logger.warn('tunnel: an earlier connection could not be ended', { err })
    }
  }

  async function note(pid: number) {
    const startIdentity = await readStartIdentity(pid)
    if (startIdentity) await replaceFile(path, JSON.stringify({ pid, startIdentity }))
  }

  const endOrphan = () => (ending ??= end())
  const dial: RelayDialer['dial'] = (options) => {
    // Reads the old note before the new one replaces it.
    void endOrphan()
    const started = dialer.dial(options)
    if (started.pid) note(started.pid).catch((err: unknown) => logger.warn('tunnel: the dial was not noted', { err }))
    return started
  }
  return { dial, endOrphan }
}
