import { tmpdir } from 'node:os'
import { fileURLToPath } from 'node:url'
import { runExecFile } from '#backend/foundation/processes/run-program.ts'
import type { Clipboard } from '#platform/services.ts'

/** The paths of the copied files. None where the clipboard can't be read. */
export async function readClipboardPaths(
  clipboard: Pick<Clipboard, 'formats' | 'buffer'> | null,
  platform: NodeJS.Platform = process.platform,
  readFileDropList = readFileDropListWithPowerShell,
): Promise<string[]> {
  if (!clipboard || platform === 'darwin') return []
  // What the file manager copies comes only this way there, and each further question starts a program of its own.
  const copied = platform === 'win32' ? await readFileDropList() : []
  if (copied.length > 0) return copied
  const readAs = async (format: string, parse: (bytes: Uint8Array) => string[]) => {
    const bytes = await clipboard.buffer(format).catch(() => null)
    return bytes ? parse(bytes) : []
  }
  const listed = await readAs('text/uri-list', parseUriList)
  if (listed.length > 0 || platform !== 'win32') return listed
  return readAs('CF_HDROP', parseFileDropList)
}

/** The paths in a list of addresses. Those of other places than files, and of other machines, are left out. */
export function parseUriList(bytes: Uint8Array): string[] {
  const lines = Buffer.from(bytes).toString('utf8').split(/\r?\n/)
  return lines.flatMap((line) => {
    try {
      return line.startsWith('file:') ? [fileURLToPath(line.trim())] : []
    } catch {
      return []
    }
  })
}

/**
 * The paths in Windows' list of copied files: a head tells where they begin and how wide their letters are, and an
 * empty path ends them.
 */
export function parseFileDropList(bytes: Uint8Array): string[] {
  const headBytes = 20
  if (bytes.length < headBytes) return []
  const list = Buffer.from(bytes)
  const isWide = list.readUInt32LE(16) !== 0
  const text = list.subarray(list.readUInt32LE(0)).toString(isWide ? 'utf16le' : 'latin1')
  const paths = text.split('\0')
  const end = paths.indexOf('')
  return end < 0 ? paths : paths.slice(0, end)
}

const dropListScript =
  "[Console]::OutputEncoding=[System.Text.Encoding]::UTF8;$ErrorActionPreference='Stop';(Get-Clipboard -Format FileDropList) | ForEach-Object { $_.FullName }"

export async function readFileDropListWithPowerShell(): Promise<string[]> {
  for (const program of ['powershell.exe', 'pwsh.exe']) {
    const { exitCode, stdout } = await runExecFile(
      program,
      ['-NoProfile', '-NonInteractive', '-Command', dropListScript],
      5_000,
      // Windows looks for a program in the current folder first, which may be anyone's repository.
      { cwd: tmpdir() },
    )
    const paths = stdout.split(/\r?\n/).map((line) => line.trim())
    if (exitCode === 0 && paths.some(Boolean)) return paths.filter(Boolean)
  }
  return []
}
