import { readFile } from 'node:fs/promises'
import { errorMessage } from '#common/text/error-message.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { ConnectionTestResult } from '#common/remote/remote-bridge.ts'
import { shellQuote } from '#common/text/shell-quote.ts'
import { redactPassword } from '../command-errors.ts'
import { detectWindows } from '../connect/detect-windows.ts'
import { packPowerShellCommand } from '../install/windows/powershell.ts'
import { buildWindowsKeyInstallScript } from '../install/windows/windows-scripts.ts'
import type { AskpassHandle } from './askpass/askpass-handle.ts'
import { storedPasswordAskpass } from './askpass/handles.ts'
import { resolveDialAlias } from './dial-alias.ts'
import type { DialConfig } from './dial-config.ts'
import { explainSshFailure } from './ssh-errors.ts'
import { SshCommandExecutor } from './ssh-executor.ts'

export interface KeyInstall {
  config: ConnectionConfig
  password: string
  publicKeyPath: string
  signal?: AbortSignal | undefined
}

/** Adds a public key to the connection's account on the host, signing in with the password. A failure is an answer. */
export async function installPublicKeyWithPassword({
  config,
  password,
  publicKeyPath,
  signal,
}: KeyInstall): Promise<ConnectionTestResult> {
  if (!config.sshHost) return { ok: false, stderr: 'SSH connection config missing `sshHost`' }
  const askpass = await storedPasswordAskpass(config, password, signal)
  try {
    const dialConfig = await resolveDialAlias(config, { signal, withPassword: true })
    const { ok, stderr } = await installPublicKey({ config: dialConfig, publicKeyPath, askpass, signal })
    return { ok, stderr: ok ? '' : explainSshFailure(stderr, askpass, dialConfig, signal && { signal }) }
  } finally {
    await askpass?.cleanup()
  }
}

export async function installPublicKey({
  config,
  publicKeyPath,
  askpass,
  signal,
}: {
  config: DialConfig
  publicKeyPath: string
  askpass: AskpassHandle | undefined
  signal?: AbortSignal | undefined
}): Promise<ConnectionTestResult> {
  let publicKey: string
  try {
    publicKey = (await readFile(publicKeyPath, 'utf8')).trim()
  } catch (err) {
    return { ok: false, stderr: `failed to read public key at ${publicKeyPath}: ${errorMessage(err)}` }
  }
  const executor = new SshCommandExecutor(config, askpass, signal)
  // A host that can't be reached says so to the command itself.
  const isWindows = await detectWindows(executor).catch(() => false)
  const { exitCode, stderr } = isWindows
    ? await executor.execRaw(packPowerShellCommand('powershell', buildWindowsKeyInstallScript(publicKey)))
    : await executor.execFile('sh', ['-c', buildKeyInstallScript(publicKey)])
  return exitCode === 0
    ? { ok: true, stderr: '' }
    : { ok: false, stderr: redactPassword(stderr.trim(), askpass?.password) || `ssh exited ${exitCode}` }
}

/** A script that adds a public key. It leaves the rest of the file as it is, also a last line without an end. */
const buildKeyInstallScript = (publicKey: string) => `set -e
umask 077
file="$HOME/.ssh/authorized_keys"
key=${shellQuote(publicKey)}
mkdir -p "$HOME/.ssh"
if [ -f "$file" ] && grep -qxF -- "$key" "$file"; then exit 0; fi
if [ -s "$file" ] && [ -n "$(tail -c 1 "$file")" ]; then echo >> "$file"; fi
printf '%s\\n' "$key" >> "$file"
# The server takes no keys from a file that others may write to.
chmod go-w "$HOME/.ssh" "$file"
`
