import { gzipSync } from 'node:zlib'
import { defaultServerDirName, serverFiles } from '#common/remote/server-files.ts'

/** `powershell` is on every Windows host; `pwsh`, its successor, only where somebody installed it. */
export type PowerShell = 'powershell' | 'pwsh'

/**
 * Quotes any text as one PowerShell literal. PowerShell takes typographic quotes, as in "Anna’s notes", for plain ones.
 */
export const psQuote = (text: string): string => `'${text.replace(/['‘’‚‛]/g, '$&$&')}'`

/**
 * The command line that runs a script on a Windows host, packed as text that neither `cmd` nor PowerShell changes,
 * since either may be the login shell. `cmd` takes no more than 8191 characters.
 */
export function packPowerShellCommand(executable: PowerShell, script: string): string {
  const packed = gzipSync(script, { level: 9 }).toString('base64')
  const bytes = `[IO.MemoryStream]::new([Convert]::FromBase64String('${packed}'))`
  const text = `[IO.Compression.GZipStream]::new(${bytes},[IO.Compression.CompressionMode]::Decompress)`
  return runPowerShell(
    executable,
    `. ([ScriptBlock]::Create([IO.StreamReader]::new(${text},[Text.Encoding]::UTF8).ReadToEnd()))`,
  )
}

/** The command line for a short command. The command must hold no double quotes, `$` or `%`. */
export const runPowerShell = (executable: PowerShell, command: string): string =>
  `${executable} -NoProfile -NonInteractive -ExecutionPolicy Bypass -Command "${command}"`

const paths = {
  DataDir: 'data',
  Node: 'windowsNode',
  Entry: 'entry',
  LogFile: 'log',
  OldLogFile: 'oldLog',
  PidFile: 'pid',
  PortFile: 'port',
  TokenFile: 'token',
  HostFile: 'host',
  SchemaFile: 'schema',
  StopFile: 'stopRequest',
  StoppedFile: 'stopped',
  ReplaceFile: 'replace',
  EndSessionsFile: 'endSessions',
  VersionFile: 'version',
  LayersDir: 'layers',
  LockFile: 'updateLock',
} as const satisfies Record<string, keyof typeof serverFiles>

/**
 * The first lines of every script for a Windows host: they define how it fails and prints, and where the server lies.
 */
export const buildPowerShellPreamble = (folderName: string = defaultServerDirName): string => `
$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
$OutputEncoding = New-Object System.Text.UTF8Encoding $false
try { [Console]::OutputEncoding = $OutputEncoding } catch { }
$Root = Join-Path $HOME ${psQuote(windowsPath(folderName))}
${Object.entries(paths)
  .map(([name, file]) => `$${name} = Join-Path $Root ${psQuote(windowsPath(serverFiles[file]))}`)
  .join('\n')}
`

const windowsPath = (path: string) => path.replaceAll('/', '\\')
