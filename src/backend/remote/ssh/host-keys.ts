import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { defaultSshPort } from '#common/remote/connection-kinds.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { withDetails } from '../command-errors.ts'
import { buildHostKeyCaptureArgs } from './command-line.ts'
import { runSsh, type RunSsh } from './run-ssh.ts'
import { isAuthRefused, SshBinaryMissingError } from './ssh-errors.ts'
import { isSettings, readSshSettings, settingOf } from './ssh-settings.ts'

const scanLimitMs = 5_000
const scanRunLimitMs = 6_000
const captureConnectSeconds = 10
const captureLimitMs = 20_000
const fingerprintLimitMs = 3_000

/** The keys that a host shows, as lines for a file of known hosts. Nothing when it shows none. */
export async function scanHostKeys(
  host: string,
  port: number | undefined,
  runner: RunSsh = runSsh,
): Promise<string | undefined> {
  const limit = String(Math.ceil(scanLimitMs / 1000))
  const args = ['-T', limit, '-t', 'ed25519,ecdsa,rsa', ...(port ? ['-p', String(port)] : []), '--', host]
  const { stdout, stderr } = await runner('ssh-keyscan', args, { timeoutMs: scanRunLimitMs })
  return parseKeyLines(stdout) ?? (mayBeReachedBySsh(stderr) ? captureHostKeysViaSsh(host, port, runner) : undefined)
}

/** Whether ssh may reach a host that a plain scan didn't: the person's configuration may know a name or a way to it. */
const mayBeReachedBySsh = (errorOutput: string) =>
  !/connection refused/i.test(errorOutput) || /getaddrinfo|not known|could not resolve/i.test(errorOutput)

/** Sees a host's keys over the same way as a real connection, and gives up before it signs in. */
export async function captureHostKeysViaSsh(
  host: string,
  port: number | undefined,
  runner: RunSsh = runSsh,
): Promise<string | undefined> {
  const folder = await mkdtemp(join(tmpdir(), 'orvane-hostkey-'))
  try {
    const knownHostsPath = join(folder, 'known_hosts')
    const capture = { host, port, knownHostsPath, connectTimeoutSeconds: captureConnectSeconds }
    const { stderr } = await runner('ssh', buildHostKeyCaptureArgs(capture), { timeoutMs: captureLimitMs })
    const keys = parseKeyLines((await unlessMissing(readFile(knownHostsPath, 'utf8'))) ?? '')
    // The host itself shows its keys before it refuses anybody.
    if (!keys && (isAuthRefused(stderr) || /host key verification failed/i.test(stderr))) {
      const advice = `Run "ssh ${host}" in a terminal and add your key to the SSH agent, then try again`
      throw new Error(withDetails(`The way to ${host} leads through another host, which refused. ${advice}`, stderr))
    }
    return keys
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

function parseKeyLines(text: string): string | undefined {
  const lines = text.split(/\r?\n/).filter((line) => /^[^\s#]\S* (?:ssh|ecdsa|sk)-\S+ [\w+/]+=*/.test(line))
  return lines.length > 0 ? `${lines.join('\n')}\n` : undefined
}

/**
 * Whether the SSH configuration leads to another address. A key that was scanned at this address may not be the one
 * that ssh checks.
 */
export async function sshConfigRedirects(
  host: string,
  port: number | undefined,
  runner: RunSsh = runSsh,
): Promise<boolean> {
  const read = await readSshSettings([...(port ? ['-p', String(port)] : []), '--', host], runner).catch(() => undefined)
  if (!read || !isSettings(read)) return false
  if (settingOf(read, 'hostname')?.toLowerCase() !== host.toLowerCase()) return true
  if (!port && Number(settingOf(read, 'port')) !== defaultSshPort) return true
  return ['proxyjump', 'proxycommand', 'hostkeyalias'].some(
    (keyword) => (settingOf(read, keyword) ?? 'none') !== 'none',
  )
}

/** The fingerprint of the first of these keys, such as `SHA256:…`. */
export async function fingerprintOf(keyText: string, runner: RunSsh = runSsh): Promise<string | undefined> {
  const input = `${keyText}\n`
  const run = await runner('ssh-keygen', ['-lf', '-'], { input, timeoutMs: fingerprintLimitMs }).catch(
    (err: unknown) => {
      if (err instanceof SshBinaryMissingError) throw err
      return undefined
    },
  )
  return run?.exitCode === 0 ? /\bSHA256:[A-Za-z\d+/=]+/.exec(run.stdout)?.[0] : undefined
}
