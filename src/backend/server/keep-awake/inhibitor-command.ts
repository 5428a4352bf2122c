import { windowsSystemProgram } from '#backend/foundation/processes/windows-system-program.ts'

/** A program that keeps the machine awake for as long as it runs. */
export interface SleepInhibitorCommand {
  command: string
  args: string[]
  /** Whether it runs until its standard input closes, and so never outlives us. */
  holdsStdin: boolean
  /** Matches the program's output when the system has refused. */
  deniedPattern?: RegExp
}

/**
 * Keeps Windows awake. 2147483649 is `ES_CONTINUOUS | ES_SYSTEM_REQUIRED`; PowerShell would take the hexadecimal number
 * for a negative one.
 */
const windowsScript = `
$ErrorActionPreference = 'Stop'
Add-Type -Namespace Orvane -Name Power -MemberDefinition '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);'
if ([Orvane.Power]::SetThreadExecutionState([uint32]2147483649) -eq 0) { exit 1 }
[void][Console]::In.ReadToEnd()
`

const linuxReason = 'Agents are working, or remote access is on'
/**
 * Keeps a GNOME desktop awake. GNOME puts an idle machine to sleep in the person's own name, and systemd before version
 * 257 then ignores what that person's programs inhibit. So GNOME is asked as well; where it doesn't answer, only
 * systemd is.
 */
const gnomeHolder = ['sh', '-c', 'gnome-session-inhibit --inhibit suspend --reason "$0" cat || exec cat', linuxReason]

export function sleepInhibitorCommand(
  platform: string,
  pid: number,
  env = process.env,
): SleepInhibitorCommand | undefined {
  switch (platform) {
    case 'darwin':
      return { command: 'caffeinate', args: ['-i', '-s', '-w', String(pid)], holdsStdin: false }
    case 'win32': {
      const script = Buffer.from(windowsScript, 'utf16le').toString('base64')
      return {
        command: windowsSystemProgram('WindowsPowerShell', 'v1.0', 'powershell.exe'),
        args: ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-EncodedCommand', script],
        holdsStdin: true,
      }
    }
    case 'linux': {
      const holder = /\bGNOME\b/.test(env.XDG_CURRENT_DESKTOP ?? '') ? gnomeHolder : ['cat']
      return {
        command: 'systemd-inhibit',
        args: ['--what=sleep:handle-lid-switch', '--who=Orvane', `--why=${linuxReason}`, '--mode=block', ...holder],
        holdsStdin: true,
        deniedPattern: /access denied/i,
      }
    }
    default:
      return undefined
  }
}
