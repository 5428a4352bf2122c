import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { runExecFile } from '#backend/foundation/processes/run-program.ts'
import { decodeWslOutput, wslProgram } from './wsl-executor.ts'

export interface WslDistroEntry {
  type: 'wsl'
  label: string
  /** The state as `wsl.exe` names it, such as `running`. */
  detail: string
  configFragment: Pick<ConnectionConfig, 'type' | 'wslDistro' | 'name'>
}

/** Distributions that belong to other programs, and in which nobody works. */
const utilityDistros: ReadonlySet<string> = new Set([
  'docker-desktop',
  'docker-desktop-data',
  'rancher-desktop',
  'rancher-desktop-data',
  'podman-machine-default',
])

/** Reads what `wsl.exe --list --verbose` prints. Servers need version 2. */
export function parseWslDistroList(text: string): WslDistroEntry[] {
  return text
    .replaceAll('\0', '')
    .split(/\r?\n/)
    .flatMap((line) => {
      const [, name, state, version] = /^\*?\s*(\S.*?)\s+(\S+)\s+(\d+)$/.exec(line.trim()) ?? []
      if (!name || !state || version !== '2' || utilityDistros.has(name.toLowerCase())) return []
      return [
        {
          type: 'wsl',
          label: name,
          detail: state.toLowerCase(),
          configFragment: { type: 'wsl', wslDistro: name, name },
        } as const,
      ]
    })
}

export async function listWslDistros(): Promise<WslDistroEntry[]> {
  const { stdout, exitCode } = await runExecFile(wslProgram(), ['--list', '--verbose'], 10_000, {
    decodeOutput: decodeWslOutput,
  })
  return exitCode === 0 ? parseWslDistroList(stdout) : []
}
