import { randomBytes } from 'node:crypto'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { ConnectionCredentials, ConnectionTestResult } from '#common/remote/remote-bridge.ts'
import { redactPassword } from '#backend/remote/command-errors.ts'
import { storedPasswordAskpass } from '#backend/remote/ssh/askpass/handles.ts'
import { buildSshCommandArgs } from '#backend/remote/ssh/command-line.ts'
import { resolveDialAlias } from '#backend/remote/ssh/dial-alias.ts'
import { runSsh } from '#backend/remote/ssh/run-ssh.ts'
import { explainSshFailure, SshBinaryMissingError } from '#backend/remote/ssh/ssh-errors.ts'

const testLimitMs = 20_000

/** Signs in and runs one command. A failure is an answer. */
export async function testSshConnection(
  config: ConnectionConfig,
  { password }: ConnectionCredentials = {},
  signal?: AbortSignal,
): Promise<ConnectionTestResult> {
  if (!config.sshHost) return { ok: false, stderr: 'SSH connection config missing `sshHost`' }
  const askpass = await storedPasswordAskpass(config, password, signal)
  try {
    const dialConfig = await resolveDialAlias(config, { signal, withPassword: !!password })
    const marker = `ORVANE_PROBE_${randomBytes(6).toString('hex')}`
    const args = buildSshCommandArgs(dialConfig, 'echo', [marker], { askpass })
    const run = await runSsh('ssh', args, { askpass, signal, timeoutMs: testLimitMs })
    if (run.exitCode === 0 && run.stdout.includes(marker)) return { ok: true, stderr: '' }
    const said = redactPassword(run.stderr.trim(), password)
    const failure = run.timedOut
      ? `Connection timed out: ${config.sshHost} did not answer within ${testLimitMs / 1000} seconds.`
      : said || (run.exitCode === 0 ? 'probe ran but did not echo its marker' : `ssh exited ${run.exitCode}`)
    return { ok: false, stderr: explainSshFailure(failure, askpass, dialConfig, signal && { signal }) }
  } catch (err) {
    if (err instanceof SshBinaryMissingError) return { ok: false, stderr: err.message }
    throw err
  } finally {
    await askpass?.cleanup()
  }
}
