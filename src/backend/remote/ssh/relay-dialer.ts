import { spawn } from 'node:child_process'
import { tmpdir } from 'node:os'
import { pinnedHostKeyOptions } from './known-hosts.ts'
import { sshChildEnv } from './run-ssh.ts'
import { isAuthRefused, isSignInEnded } from './ssh-errors.ts'

export interface RelayExit {
  /** The exit code. It and `signal` are null when `ssh` could not be started. */
  code: number | null
  signal: NodeJS.Signals | null
  /** The end of the output of `ssh`, or why it did not start. */
  errorOutput: string
  signInEnded(): boolean
  authRefused(): boolean
}

export interface RelayTunnelOptions {
  sessionId: string
  sshHost: string
  sshPort: number
  localPort: number
  identityFile: string
  knownHostsPath: string
}

export interface RelayDial {
  /** Absent when `ssh` could not be started. */
  pid: number | undefined
  /** Ends the process, and settles when it is gone. */
  stop(): Promise<void>
}

export interface RelayDialer {
  /** Starts a relay tunnel. `onExit` is called once at most, and never after `stop`. */
  dial(options: RelayTunnelOptions & { onExit: (exit: RelayExit) => void }): RelayDial
}

const keptErrorLength = 4096
const errorOutputGraceMs = 500
const killGraceMs = 2_000

export function buildRelayTunnelArgs(options: RelayTunnelOptions): string[] {
  const { sessionId, sshHost, sshPort, localPort, identityFile, knownHostsPath } = options
  const settings = [
    'IdentitiesOnly=yes',
    'BatchMode=yes',
    'ConnectTimeout=10',
    'PreferredAuthentications=publickey',
    'IdentityAgent=none',
    ...pinnedHostKeyOptions(knownHostsPath),
    'ExitOnForwardFailure=yes',
    'ServerAliveInterval=15',
    'ServerAliveCountMax=3',
  ]
  return [
    // The person's own configuration could hand the relay further keys, forwards or their agent.
    ['-F', 'none'],
    ['-p', String(sshPort), '-i', identityFile],
    settings.flatMap((setting) => ['-o', setting]),
    ['-N', '-R', `:80:127.0.0.1:${localPort}`, `${sessionId}@${sshHost}`],
  ].flat()
}

export const createRelaySshDialer = (): RelayDialer => ({
  dial({ onExit, ...options }) {
    const child = spawn('ssh', buildRelayTunnelArgs(options), {
      // Windows looks for a program in the current folder first, which may be anyone's repository.
      cwd: tmpdir(),
      env: sshChildEnv(),
      stdio: ['ignore', 'ignore', 'pipe'],
      windowsHide: true,
    })
    const gone = Promise.withResolvers<void>()
    let errorOutput = ''
    let isReported = false
    let stopping: Promise<void> | undefined

    const report = (code: number | null, signal: NodeJS.Signals | null) => {
      if (isReported || stopping) return
      isReported = true
      onExit({
        code,
        signal,
        errorOutput,
        signInEnded: () => isSignInEnded(errorOutput),
        authRefused: () => isAuthRefused(errorOutput),
      })
    }
    const kill = () => void child.kill('SIGKILL')
    process.on('exit', kill)
    void gone.promise.then(() => process.off('exit', kill))

    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      errorOutput = (errorOutput + text).slice(-keptErrorLength)
    })
    child.on('error', (err) => {
      if (child.pid !== undefined) return
      errorOutput = err.message
      gone.resolve()
      report(null, null)
    })
    child.on('exit', (code, signal) => {
      gone.resolve()
      setTimeout(report, errorOutputGraceMs, code, signal).unref()
    })
    child.on('close', report)

    async function end() {
      child.kill('SIGTERM')
      const timer = setTimeout(kill, killGraceMs)
      await gone.promise
      clearTimeout(timer)
    }
    return { pid: child.pid, stop: () => (stopping ??= end()) }
  },
})
