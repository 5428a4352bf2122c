/*
 * Puts the work on a host's server behind one interface, with a POSIX form that hands `sh` scripts
 * to the remote executor and a Windows form that packs PowerShell scripts into SSH commands.
 * Layers are brought into a fresh folder below the server's own, and a caller later names that
 * folder to discard it. Scripts that start the server or handle the update lock come back as
 * running children whose output the caller follows; the other operations wait for the command's
 * end. The Windows form keeps one piece of state, the shell for its scripts, which a probe may
 * change for the commands after it.
 */
import { explainExit, withDetails } from '../command-errors.ts'
import type { UpdateLockOp } from '../connection-resolver.ts'
import type { RemoteChild, RemoteExecutor } from '../remote-executor.ts'
import type { AskpassHandle } from '../ssh/askpass/askpass-handle.ts'
import { buildScpArgs } from '../ssh/command-line.ts'
import type { DialConfig } from '../ssh/dial-config.ts'
import type { SshCommandExecutor } from '../ssh/ssh-executor.ts'
import { createIncomingDirName, deliverLayers, discardDelivery, pullLayers, type LayerDelivery } from './delivery.ts'
import type { ServerLayer } from './layers/manifest.ts'
import type { PulledLayer } from './layers/pull.ts'
import { scpUpload, uploadLayersInPhase } from './layers/upload.ts'
import { buildServerScript, type InstalledBuild } from './posix/install-script.ts'
import { buildStopServerScript, type DaemonStartOptions, type StopOptions } from './posix/running-server.ts'
import {
  parseProbeOutput,
  probeBudget,
  ProbeExitError,
  runProbe,
  type ProbeOptions,
  type RemoteProbeResult,
} from './probe.ts'
import { remoteDaemonPaths } from './server-layout.ts'
import { runStagedCommand, type OnProgress } from './staged-command.ts'
import { buildUpdateLockScript } from './update-lock.ts'
import { packPowerShellCommand, psQuote, runPowerShell, type PowerShell } from './windows/powershell.ts'
import {
  buildWindowsProbeScript,
  buildWindowsServerScript,
  buildWindowsStopScript,
  buildWindowsUpdateLockScript,
} from './windows/windows-scripts.ts'

export interface ServerScriptRequest {
  /** The build to install first; absent when the host has it. */
  build?: InstalledBuild
  replaceRunning: boolean
  start: DaemonStartOptions
}

/** The operations on the server of one host. Each kind of operating system has its own commands for them. */
export interface HostSystem {
  probe(options: ProbeOptions): Promise<RemoteProbeResult>
  /**
   * Brings the layers into a new folder on the host. On a failed upload both kinds of host try to
   * remove that folder before the error reaches the caller.
   */
  deliver(layers: readonly ServerLayer[], onProgress: OnProgress): Promise<LayerDelivery>
  /** Lets the host fetch the layers itself. Null where only an upload brings them. */
  pull:
    | ((
        layers: readonly PulledLayer[],
        options: { signal: AbortSignal; onProgress: OnProgress },
      ) => Promise<LayerDelivery>)
    | null
  /**
   * Takes the `incomingDirName` of a delivery. A failed removal isn't reported, so that it can't
   * hide the error that led to it.
   */
  discard(incomingDirName: string): Promise<void>
  /** Installs and starts the server. The script prints the server's announce line in the end. */
  spawnServerScript(request: ServerScriptRequest): RemoteChild
  spawnLockScript(op: UpdateLockOp): RemoteChild
  /**
   * Rejects with the end of the script's error output when the script's exit code isn't 0.
   */
  stop(options: StopOptions): Promise<void>
}

/**
 * The scripts travel in the command itself, so their input stays unused; both outputs are piped
 * for the caller to read.
 */
const stdio = ['ignore', 'pipe', 'pipe'] as const
/** The limit for stopping a server. It is longer than the script itself waits for the server. */
const stopLimitMs = 75_000

/** `remoteDirName` lies below the home folder. */
export function createPosixHost(executor: RemoteExecutor, remoteDirName: string): HostSystem {
  const layout = remoteDaemonPaths({ remoteRoot: remoteDirName })
  const spawnScript = (script: string) => executor.spawn('sh', ['-c', script], { stdio })
  return {
    probe: (options) => runProbe(executor, remoteDirName, options),
    deliver: (layers, onProgress) => deliverLayers(executor, layers, { remoteDirName, onProgress }),
    pull: (layers, options) => pullLayers(executor, layers, { remoteDirName, ...options }),
    discard: (name) => discardDelivery(executor, remoteDirName, name),
    spawnServerScript: (request) => spawnScript(buildServerScript({ layout, ...request })),
    spawnLockScript: (op) => spawnScript(buildUpdateLockScript(layout.updateLockFile, op)),
    async stop(options) {
      const run = await executor.execFile('sh', ['-c', buildStopServerScript(layout, options)], stopLimitMs)
      requireSuccess(run)
    },
  }
}

/**
 * An upload runs `scp` beside the executor and signs in anew, hence the dial settings and
 * `askpass`. `signal` is for these uploads; a probe brings its own.
 */
export interface WindowsHostOptions {
  dialConfig: DialConfig
  askpass: AskpassHandle | undefined
  signal: AbortSignal | undefined
  remoteDirName: string
}

/**
 * The operations on a Windows host. Each command signs in by itself, since the SSH server of Windows takes one command
 * for each connection.
 */
export function createWindowsHost(
  executor: SshCommandExecutor,
  { dialConfig, askpass, signal, remoteDirName }: WindowsHostOptions,
): HostSystem {
  /** The shell that runs our scripts; `pwsh` once the probe has found it. */
  let shell: PowerShell = 'powershell'
  // Reads `shell` at each call, so scripts spawned after a probe run in the shell that it chose.
  const spawnScript = (script: string) => executor.spawnRaw(packPowerShellCommand(shell, script), { stdio })

  return {
    async probe({ signal: probeSignal, onProgress, ...wait }) {
      // Names `powershell` outright, even on a later probe: whether the host has `pwsh` is what
      // this script finds out.
      const script = packPowerShellCommand('powershell', buildWindowsProbeScript(remoteDirName, wait))
      const run = await runStagedCommand(executor.spawnRaw(script, { stdio }), {
        ...probeBudget,
        label: 'Remote probe',
        promptHold: executor.promptHold,
        signal: probeSignal,
        onProgress,
      })
      if (run.code !== 0) {
        const headline = `Failed to probe Windows remote (exit=${run.code})`
        throw new ProbeExitError(withDetails(headline, run.stderrTail.trim().slice(-500)), run.code)
      }
      const probe = parseProbeOutput(run.stdout)
      // The switch goes one way: a later probe without a path leaves `pwsh` in place.
      if (probe.pwshPath) shell = 'pwsh'
      return probe
    },
    async deliver(layers, onProgress) {
      const incomingDirName = createIncomingDirName()
      // Relative to the home folder. The PowerShell commands join it to the resolved `~`, while
      // the upload's target is given as it stands.
      const folder = `${remoteDirName}/${incomingDirName}`
      // `-Force` also makes missing parent folders and accepts one that exists. `-ErrorAction
      // Stop` turns a failure into one that ends the command; otherwise the exit code checked
      // below could be 0 without a folder.
      const make = `New-Item -ItemType Directory -Force -Path (Join-Path (Resolve-Path ~) ${psQuote(folder)}) -ErrorAction Stop | Out-Null`
      const made = await executor.execRaw(runPowerShell(shell, make), probeBudget.stallMs)
      if (made.exitCode !== 0) {
        const headline = `Failed to create the remote install staging dir (exit=${made.exitCode})`
        throw new Error(withDetails(headline, explainExit(made.exitCode, made.stderr.slice(-300))))
      }
      try {
        const upload = ({ tarballPath }: ServerLayer, name: string, _size: number, leftMs: number) =>
          scpUpload(
            buildScpArgs(dialConfig, tarballPath, `${folder}/${name}`, { askpass }),
            askpass,
            signal,
            leftMs,
            name,
          )
        return { incomingDirName, layers: await uploadLayersInPhase(layers, onProgress, upload) }
      } catch (err) {
        // Goes through `this`, so `deliver` must be called as a method of the host object.
        // `discard` swallows a failed command, which lets the upload's own error through.
        await this.discard(incomingDirName)
        throw err
      }
    },
    pull: null,
    async discard(name) {
      const folder = psQuote(`${remoteDirName}/${name}`)
      // `-LiteralPath` keeps characters such as `[` in the path from being read as wildcards.
      const remove = `Remove-Item -Recurse -Force -LiteralPath (Join-Path (Resolve-Path ~) ${folder})`
      await executor.execRaw(runPowerShell(shell, remove)).catch(() => {})
    },
    spawnServerScript: (request) => spawnScript(buildWindowsServerScript({ folderName: remoteDirName, ...request })),
    spawnLockScript: (op) => spawnScript(buildWindowsUpdateLockScript(remoteDirName, op)),
    async stop(options) {
      const script = packPowerShellCommand(shell, buildWindowsStopScript(remoteDirName, options))
      requireSuccess(await executor.execRaw(script, stopLimitMs))
    },
  }
}

function requireSuccess({ exitCode, stderr }: { exitCode: number; stderr: string }): void {
  if (exitCode !== 0) throw new Error(withDetails('The server could not be stopped', stderr.trim().slice(-500)))
}
