import type { RunSsh } from './run-ssh.ts'

const readLimitMs = 5_000

/** What the person's own configuration makes of a destination: each keyword in lower case, with its values. */
export type SshSettings = ReadonlyMap<string, readonly string[]>

/** Asks ssh for its settings for a destination. Answers the exit code when ssh can't tell. */
export async function readSshSettings(
  args: readonly string[],
  exec: RunSsh,
  signal?: AbortSignal,
): Promise<SshSettings | { exitCode: number }> {
  const { stdout, exitCode } = await exec('ssh', ['-G', ...args], { timeoutMs: readLimitMs, signal })
  return exitCode === 0 ? parseSshSettings(stdout) : { exitCode }
}

export function parseSshSettings(output: string): SshSettings {
  const settings = new Map<string, string[]>()
  for (const line of output.split(/\r?\n/)) {
    const [, keyword, value = ''] = /^(\S+)\s*(.*)$/.exec(line) ?? []
    if (!keyword) continue
    const values = settings.get(keyword.toLowerCase())
    if (values) values.push(value)
    else settings.set(keyword.toLowerCase(), [value])
  }
  return settings
}

export const isSettings = (read: SshSettings | { exitCode: number }): read is SshSettings => read instanceof Map

/** The value of a setting. The first one counts, as with ssh itself. */
export const settingOf = (settings: SshSettings, keyword: string): string | undefined => settings.get(keyword)?.[0]

/** Whether the destination is reached through another host or a program. */
export const isProxied = (settings: SshSettings): boolean =>
  ['proxyjump', 'proxycommand'].some((keyword) => (settingOf(settings, keyword) ?? 'none') !== 'none')
