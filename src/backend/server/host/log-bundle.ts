import { readFile } from 'node:fs/promises'
import { arch, release, type } from 'node:os'
import { basename } from 'node:path'
import { promisify } from 'node:util'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { rotatedLogPath } from '#backend/foundation/logging/log-file.ts'

/** The facts about the program that made a package of logs. */
export interface LogPackageHost {
  appVersion: string
  channel: string
  role: 'desktop app' | 'server'
  /** The version of the program that shows the windows, if there is one. */
  getShellVersion?: () => string
  /** The path of a second log, such as the output of a server that was started in the background. */
  serverLogPath?: string
}

export function formatDiagnosticsHeader({ appVersion, channel, role, getShellVersion }: LogPackageHost): string {
  const shellVersion = getShellVersion?.()
  return [
    `Orvane ${appVersion} (${channel})`,
    `Role: ${role}`,
    `OS: ${type()} ${release()} ${arch()}`,
    `Runtime: Node.js ${process.versions.node}${shellVersion ? `, shell ${shellVersion}` : ''}`,
    `Saved: ${new Date().toISOString()}`,
    '',
  ].join('\n')
}

export interface LogBundleParts {
  logPath: string
  serverLogPath?: string | undefined
  /** Further files, by their names in the package. */
  others?: Record<string, Uint8Array> | undefined
}

/** Makes a ZIP file of `about.txt`, the logs and their rotated copies. Logs that don't exist are left out. */
export async function buildLogBundle(about: string, parts: LogBundleParts): Promise<Buffer> {
  const { logPath, serverLogPath, others } = parts
  const files: Record<string, Uint8Array> = { 'about.txt': Buffer.from(about), ...others }
  const add = async (folder: string, path: string) => {
    for (const each of [path, rotatedLogPath(path)]) {
      const content = await unlessMissing(readFile(each))
      if (content) files[folder + basename(each)] = content
    }
  }
  await add('', logPath)
  if (serverLogPath && serverLogPath !== logPath) await add('server/', serverLogPath)
  const { zip } = await import('fflate')
  // Large files are packed in a worker, so that requests go on meanwhile.
  const bytes = await promisify<typeof files, Uint8Array>(zip)(files)
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
}
