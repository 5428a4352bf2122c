import { runExecFile } from '#backend/foundation/processes/run-program.ts'
import { windowsSystemProgram } from '#backend/foundation/processes/windows-system-program.ts'
import type { Environment } from '../agent-adapter.ts'

/** Prints the secret of one generic credential. The offsets are those of `CredentialBlobSize` and `CredentialBlob`. */
const credentialManagerScript = [
  `$q = [char]34; $m = [Runtime.InteropServices.Marshal]; $p = [IntPtr]::Zero; $w = [IntPtr]::Size`,
  `Add-Type -Namespace Orvane -Name Store -MemberDefinition ('[DllImport(' + $q + 'advapi32.dll' + $q + ', CharSet = CharSet.Unicode)] public static extern bool CredReadW(string target, int type, int flags, out IntPtr credential);')`,
  `if (-not [Orvane.Store]::CredReadW('__TARGET__', 1, 0, [ref]$p)) { exit 1 }`,
  `$b = New-Object byte[] $m::ReadInt32($p, 16 + 2 * $w)`,
  `$m::Copy($m::ReadIntPtr($p, 16 + 3 * $w), $b, 0, $b.Length)`,
  `[Text.Encoding]::UTF8.GetString($b)`,
].join('; ')

/** Null when there is no such entry, or the store cannot be asked. macOS may ask the person first. */
export async function readKeyring(
  { service, account }: { service: string; account: string },
  env: Environment,
): Promise<string | null> {
  const run = (program: string, args: string[], timeoutMs: number) => runExecFile(program, args, timeoutMs, { env })
  const script = credentialManagerScript.replace('__TARGET__', () => `${service}:${account}`.replaceAll("'", "''"))
  const readers: Partial<Record<NodeJS.Platform, () => ReturnType<typeof run>>> = {
    darwin: () => run('security', ['find-generic-password', '-s', service, '-a', account, '-w'], 30_000),
    linux: () => run('secret-tool', ['lookup', 'service', service, 'username', account], 5000),
    win32: () =>
      run(
        windowsSystemProgram('WindowsPowerShell', 'v1.0', 'powershell.exe'),
        ['-NoProfile', '-NonInteractive', '-Command', script],
        15_000,
      ),
  }
  const answer = await readers[process.platform]?.()
  return (answer?.exitCode === 0 && answer.stdout.trim()) || null
}

/** Null for a value that claims an encoding and doesn't keep to it. */
export function decodeKeyringValue(text: string): string | null {
  const [, kind, encoded = ''] = /^go-keyring-(base64|encoded):([^]*)$/.exec(text) ?? []
  if (!kind) return text
  const encoding = kind === 'base64' ? 'base64' : 'hex'
  const bytes = Buffer.from(encoded, encoding)
  const canonical = (value: string) => (kind === 'base64' ? value.replace(/=+$/, '') : value.toLowerCase())
  return canonical(bytes.toString(encoding)) === canonical(encoded) ? bytes.toString() : null
}
