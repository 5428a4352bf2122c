/*
 * Runs gpg and its helper programs as child processes and turns exit codes, status lines and colon
 * listings into versions, key labels, agent state and typed errors. Every run goes through one
 * function that asks for the environment anew and reports a program that cannot start; exit codes
 * are left to its callers. Versions and labels are remembered for the life of the object, while
 * the agent's state is read each time. The version has to be read before a trial signature, since
 * the arguments depend on it.
 */
import { runChild } from '#backend/foundation/processes/child-run.ts'
import { GpgError } from '../errors/signing-errors.ts'

export interface GpgTools {
  readAgentStatus(): Promise<{ reachable: boolean; gpgconfAvailable: boolean; cacheTtlSeconds: number }>
  readGpgVersion(program: string): Promise<GpgVersion>
  /** Never fails. */
  readKeyLabel(program: string, keyId: string): Promise<string | undefined>
  /** Leaves the passphrase with the agent. Fails with `badPassphrase` also where one is needed and none was given. */
  trySignature(program: string, keyId: string, isGpg21Plus: boolean, passphrase?: string): Promise<void>
}

interface GpgVersion {
  version: string
  isGpg21Plus: boolean
}

/** Long enough for touching a hardware key. */
const toolTimeLimitMs = 60_000
const labelBackOffMs = 60_000

export function createGpgTools({ getEnvironment }: { getEnvironment: () => Promise<NodeJS.ProcessEnv> }): GpgTools {
  // Holds promises rather than results, so that simultaneous callers share one run of the program.
  const versions = new Map<string, Promise<GpgVersion>>()
  // Holds either the label or the time of the last failed lookup, by key id.
  const labels = new Map<string, { label: string } | { failedAt: number }>()

  async function runGpgTool(program: string, args: string[], input = '') {
    const run = await runChild(program, args, { env: await getEnvironment(), input, timeoutMs: toolTimeLimitMs })
    const failure = run.startError?.error
    if (failure?.code === 'ENOENT') throw new GpgError('gpgNotFound', `binary not found: ${program}`, failure)
    if (failure) throw new GpgError('other', failure.message, failure)
    return { code: run.exitCode, stdout: run.stdout.toString(), stderr: run.stderr.toString() }
  }

  /** Undefined for every kind of failure. */
  const outputOf = (program: string, args: string[]) =>
    runGpgTool(program, args).then(
      ({ code, stdout }) => (code === 0 ? stdout : undefined),
      () => undefined,
    )

  async function readAgentCacheTtl() {
    // Without output the lifetime also reads as 0, so callers must look at `gpgconfAvailable`
    // first, or they would report a disabled cache.
    const options = await outputOf('gpgconf', ['--list-options', 'gpg-agent'])
    return { gpgconfAvailable: options !== undefined, cacheTtlSeconds: parseCacheTtl(options ?? '') }
  }

  async function probeVersion(program: string): Promise<GpgVersion> {
    const { code, stdout } = await runGpgTool(program, ['--version'])
    if (code !== 0) throw new GpgError('gpgNotFound', `${program} --version exited with code ${code}`)
    return parseGpgVersion(stdout)
  }

  return {
    async readAgentStatus() {
      // Starts the agent where it does not run yet.
      const [answer, cache] = await Promise.all([outputOf('gpg-connect-agent', ['NOP', '/bye']), readAgentCacheTtl()])
      return { reachable: answer?.includes('OK') ?? false, ...cache }
    },

    readGpgVersion(program) {
      let version = versions.get(program)
      if (!version) {
        versions.set(program, (version = probeVersion(program)))
        // A failure is forgotten, so the next call tries again, while the present callers still
        // get the rejection.
        version.catch(() => versions.delete(program))
      }
      return version
    },

    async readKeyLabel(program, keyId) {
      const known = labels.get(keyId)
      if (known && 'label' in known) return known.label
      // After a failure gpg is left alone for a minute, and the key goes without a label
      // meanwhile.
      if (known && performance.now() - known.failedAt < labelBackOffMs) return undefined
      // `--` keeps a key id that begins with a dash from being read as an option.
      const label = parseKeyLabel((await outputOf(program, ['--with-colons', '--list-keys', '--', keyId])) ?? '')
      labels.set(keyId, label ? { label } : { failedAt: performance.now() })
      return label
    },

    // The signature itself is thrown away: what counts is whether gpg could make it.
    async trySignature(program, keyId, isGpg21Plus, passphrase) {
      // The first line of the input is the passphrase, the rest is signed.
      if (passphrase?.includes('\n')) throw new GpgError('badPassphrase')
      // Status lines go to descriptor 2, so they arrive in stderr, where the failure is read from.
      const args = ['--batch', '--no-tty', '--status-fd', '2', '--local-user', keyId, '--armor', '--detach-sign']
      // `error` makes gpg fail instead of prompting when the agent lacks the passphrase;
      // `loopback` lets it take the one from the input. Before 2.1 neither is passed.
      if (isGpg21Plus) args.push('--pinentry-mode', passphrase === undefined ? 'error' : 'loopback')
      if (passphrase !== undefined) args.push('--passphrase-fd', '0')
      // Without a passphrase nothing consumes the empty first line, and it is signed with the
      // rest.
      const { code, stderr } = await runGpgTool(program, args, `${passphrase ?? ''}\nsigning test\n`)
      if (code !== 0) throw readSignatureFailure(stderr)
    },
  }
}

export function parseCacheTtl(agentOptions: string): number {
  const fields = /^default-cache-ttl:.*/m.exec(agentOptions)?.[0].split(':') ?? []
  // `||` skips an empty field 9 but keeps the text `0`, so `600::0` gives 0 and `600::` gives 600.
  // A missing line or a value that is no number gives 0.
  return Number.parseInt(fields[9] || (fields[7] ?? ''), 10) || 0
}

export function parseGpgVersion(output: string, platform = process.platform): GpgVersion {
  const version = output.split('\n', 1)[0]!.trim()
  // `gpg (GnuPG) 2.4.5` gives 2 and 4, which is compared as numbers, so 2.10 would rank above 2.1.
  const [, major, minor] = (/(\d+)\.(\d+)/.exec(version) ?? []).map(Number)
  if (major === undefined || minor === undefined) return { version, isGpg21Plus: platform === 'win32' }
  return { version, isGpg21Plus: major > 2 || (major === 2 && minor >= 1) }
}

/** Invalid, disabled, revoked, expired, not valid. */
const invalidValidities = new Set(['i', 'd', 'r', 'e', 'n'])

export function parseKeyLabel(colonListing: string): string | undefined {
  const userIds = (colonListing.match(/^uid:.*/gm) ?? []).map((line) => line.split(':'))
  // If no user id is valid, the first one still serves as the label. A key without any has none.
  const chosen = userIds.find((fields) => !invalidValidities.has(fields[1]!)) ?? userIds[0]
  return (
    chosen?.[9]?.replace(/\\x([\da-f]{2})/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16))) ||
    undefined
  )
}

/** Bad passphrase, no pinentry, cancelled, no passphrase: the low bits of gpg's error numbers, the same in every language. */
const passphraseErrorCodes = new Set([11, 85, 99, 177])

function readSignatureFailure(stderr: string): GpgError {
  // The higher bits name the part of gpg that failed: 67108949 is 0x4000055, which leaves 85.
  // Without such a line the NaN becomes 0, which is not in the set.
  const code = Number(/^\[GNUPG:\] FAILURE \S+ (\d+)/m.exec(stderr)?.[1]) & 0xffff
  // Also looks for the older status lines, in case there is no failure number.
  if (passphraseErrorCodes.has(code) || /^\[GNUPG:\] (?:BAD|MISSING)_PASSPHRASE/m.test(stderr))
    return new GpgError('badPassphrase')
  if (/^\[GNUPG:\] (?:INV|NO)_SGNR/m.test(stderr)) return new GpgError('noKey')
  // Drops the status lines, so the message holds only what gpg said to people.
  const said = stderr.replace(/^\[GNUPG:\].*\n?/gm, '').trim()
  return new GpgError('other', said || undefined)
}
