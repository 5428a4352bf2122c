import { spawnCapture, type ProgramOutput } from '#backend/foundation/processes/run-program.ts'
import { windowsSystemProgram } from '#backend/foundation/processes/windows-system-program.ts'

/**
 * What macOS and Windows offer to scripts alone. A script reads its `input` as data, so nothing in a path or a text
 * becomes code. The person may take any time to answer.
 */
export async function runDesktopScript(script: string, input: unknown): Promise<ProgramOutput> {
  const given = JSON.stringify(input)
  const outcome =
    process.platform === 'darwin'
      ? await spawnCapture('/usr/bin/osascript', ['-l', 'JavaScript', '-e', macFrame(script), given])
      : await spawnCapture(
          windowsSystemProgram('WindowsPowerShell', 'v1.0', 'powershell.exe'),
          ['-NoProfile', '-NonInteractive', '-STA', '-Command', windowsFrame(script)],
          0,
          { env: { ...process.env, ORVANE_INPUT: given } },
        )
  if (outcome.kind === 'enoent') return { stdout: '', stderr: outcome.spawnError.message, exitCode: 1 }
  return outcome.result
}

const macFrame = (script: string) => `function run(argv) {
  const input = JSON.parse(argv[0])
  const app = Application.currentApplication()
  app.includeStandardAdditions = true
  ObjC.import('Foundation')
  ${script}
}`

const windowsFrame = (script: string) => `$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$given = $env:ORVANE_INPUT | ConvertFrom-Json
${script}`
