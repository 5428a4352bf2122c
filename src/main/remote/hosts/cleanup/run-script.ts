/*
 * Runs one script through the `ssh` program and answers with its output or with a warning fit to
 * show. Password helper, dial alias and arguments are prepared in that order, as each step uses
 * the one before; the helper is cleaned up whatever happens.
 */
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { redactPassword } from '#backend/remote/command-errors.ts'
import { storedPasswordAskpass } from '#backend/remote/ssh/askpass/handles.ts'
import { buildSshCommandArgs } from '#backend/remote/ssh/command-line.ts'
import { resolveDialAlias } from '#backend/remote/ssh/dial-alias.ts'
import { runSsh } from '#backend/remote/ssh/run-ssh.ts'
import { explainSshFailure, SshBinaryMissingError } from '#backend/remote/ssh/ssh-errors.ts'
import type { ScriptRunResult } from './cleanup-output.ts'

const standardLimitMs = 20_000

export interface ScriptRunOptions {
  timeoutMs?: number
  password?: string | undefined
  /** The control socket of a master connection that leads there already. Otherwise the run signs in by itself. */
  controlPath?: string | undefined
}

/** Runs a script in the host's `sh`. Every failure is an answer. */
export async function runSshScript(
  config: ConnectionConfig,
  script: string,
  { timeoutMs = standardLimitMs, password, controlPath }: ScriptRunOptions = {},
): Promise<ScriptRunResult> {
  // Must exist before the arguments are built, since both they and the run take it.
  const askpass = await storedPasswordAskpass(config, password)
  try {
    const dialConfig = await resolveDialAlias(config, { withPassword: !!password })
    // The script is one argument of `sh -c`; `controlPath` lets ssh use a connection that is
    // already open.
    const args = buildSshCommandArgs(dialConfig, 'sh', ['-c', script], { askpass, controlPath })
    const { exitCode, stdout, stderr } = await runSsh('ssh', args, { askpass, timeoutMs })
    if (exitCode === 0) return { status: 'ok', stdout }
    // The password is taken out before the text goes any further, as the warning reaches the
    // person.
    const said = redactPassword(stderr.trim(), password) || `ssh exited with ${exitCode}`
    return { status: 'failed', stdout, warning: explainSshFailure(said, askpass, dialConfig) }
  } catch (err) {
    if (err instanceof SshBinaryMissingError) {
      return { status: 'failed', stdout: '', warning: 'ssh binary is not available on PATH' }
    }
    throw err
  } finally {
    // Runs after success, failure and errors alike, so the helper doesn't outlive the run.
    await askpass?.cleanup()
  }
}
