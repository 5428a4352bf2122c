import { shellQuote } from '#common/text/shell-quote.ts'
import type { AskpassHandle } from './askpass/askpass-handle.ts'
import { requireSshHost, sshDestination, type DialConfig } from './dial-config.ts'
import { pinnedHostKeyOptions, quoteOptionPath } from './known-hosts.ts'

// The arguments of every SSH client that talks to a saved connection. The person's own configuration counts, except for
// what would turn a command into something else.

const options = (...settings: readonly string[]): string[] => settings.flatMap((setting) => ['-o', setting])

const baseOptions = options(
  'RequestTTY=no',
  'RemoteCommand=none',
  'PermitLocalCommand=no',
  'ForwardAgent=no',
  'ForwardX11=no',
  'Tunnel=no',
)
/**
 * Switches off the ports that the person's SSH configuration forwards. They are for the person's own sessions, and
 * would come along wherever we forward one.
 */
export const withoutForwards: readonly string[] = options('ClearAllForwardings=yes')
/**
 * Ignores the person's SSH configuration. A request to a running master connection doesn't need it, and would bring its
 * forwards along.
 */
const withoutConfiguration = ['-F', '/dev/null']
/** Tries each connection once, for as long as its `ConnectTimeout`. */
const connectOptions = options('ConnectionAttempts=1')
const keepAliveOptions = options('ServerAliveInterval=15', 'ServerAliveCountMax=4')
const batchMode = options('BatchMode=yes')
/** Sends questions to the askpass program, whatever the SSH configuration says. */
const promptOptions = ({ sshOpts }: AskpassHandle) => [...options('BatchMode=no'), ...sshOpts]

interface DialOptions {
  askpass?: AskpassHandle | undefined
  /** The socket of the master connection to go through. */
  controlPath?: string | undefined
}

/**
 * Options for the master connection at this path. Without a path, the client neither uses a master connection nor
 * becomes one.
 */
export const controlOptions = (controlPath: string | undefined): string[] =>
  options('ControlMaster=no', `ControlPath=${controlPath === undefined ? 'none' : quoteOptionPath(controlPath)}`)

const hostKeyOptions = (knownHostsPath: string | undefined) =>
  knownHostsPath ? options(...pinnedHostKeyOptions(knownHostsPath)) : options('StrictHostKeyChecking=accept-new')

/**
 * Signs in with this key only. An SSH agent with many keys would use up the host's attempts before it came to this one.
 */
const identityOptions = (path: string | undefined) => (path ? ['-i', path, ...options('IdentitiesOnly=yes')] : [])

/** Options for an IPv6 address, which needs no look-up for both address families. */
const hostOptions = (host: string) => (host.includes(':') ? options('AddressFamily=inet6') : [])

function dialArgs(config: DialConfig, { askpass, controlPath }: DialOptions, portFlag = '-p'): string[] {
  const host = requireSshHost(config)
  const { sshPort, sshIdentityFile, knownHostsPath } = config
  return [
    ...baseOptions,
    ...(sshPort ? [portFlag, String(sshPort)] : []),
    ...identityOptions(sshIdentityFile),
    ...(askpass ? promptOptions(askpass) : batchMode),
    ...hostKeyOptions(knownHostsPath),
    ...controlOptions(controlPath),
    ...hostOptions(host),
  ]
}

export interface CommandOptions extends DialOptions {
  /** A file of known hosts that is used in place of the connection's own. */
  knownHostsPath?: string
  /** A command line for the host's shell, which is passed on as it is. */
  rawCommand?: string
}

/**
 * A command line for whatever login shell a POSIX host has. In quotes, csh takes no line break and looks up an earlier
 * command at each `!`, and fish drops backslashes; words with such signs are therefore encoded, and `sh` decodes them.
 */
export function remoteCommandLine(words: readonly string[]): string {
  const line = words.map(shellQuote).join(' ')
  if (!words.some((word) => /[\n!\\]/.test(word))) return line
  const packed = line.replace(/[\n!\\']/g, (each) => `\\0${each.charCodeAt(0).toString(8).padStart(3, '0')}`)
  return `sh -c 'eval "exec $(printf %b "$0")"' '${packed}'`
}

/** The arguments of `ssh` for one command on the host. */
export function buildSshCommandArgs(
  config: DialConfig,
  command: string,
  args: readonly string[],
  { knownHostsPath = config.knownHostsPath, rawCommand, ...dial }: CommandOptions,
): string[] {
  const remoteCommand = rawCommand ?? remoteCommandLine([command, ...args])
  return [
    ...dialArgs({ ...config, knownHostsPath }, dial),
    ...withoutForwards,
    '--',
    sshDestination(config),
    remoteCommand,
  ]
}

/** The arguments of `scp` for copying one local file to the host. */
export function buildScpArgs(config: DialConfig, localSource: string, remotePath: string, dial: DialOptions): string[] {
  const destination = sshDestination(config)
  // The path begins at the first colon outside of brackets.
  const bracketed = destination.replace(/[^@]*:[^@]*$/, (address) => `[${address}]`)
  return [...dialArgs(config, dial, '-P'), ...keepAliveOptions, '--', localSource, `${bracketed}:${remotePath}`]
}

export interface MasterOptions {
  askpass?: AskpassHandle | undefined
  connectTimeoutSeconds: number
}

/** The arguments of `ssh` for a master connection. The caller appends `--` and the destination. */
export function buildMasterArgs(
  config: DialConfig,
  controlPath: string,
  { askpass, connectTimeoutSeconds }: MasterOptions,
): string[] {
  const host = requireSshHost(config)
  const { sshPort, sshIdentityFile, knownHostsPath } = config
  return [
    ...baseOptions,
    ...(sshPort ? ['-p', String(sshPort)] : []),
    ...identityOptions(sshIdentityFile),
    ...options('ControlMaster=yes', `ControlPath=${quoteOptionPath(controlPath)}`, 'ControlPersist=120'),
    ...keepAliveOptions,
    ...options(`ConnectTimeout=${connectTimeoutSeconds}`),
    ...connectOptions,
    ...hostKeyOptions(knownHostsPath),
    ...(askpass && !askpass.keepsBatchMode ? promptOptions(askpass) : batchMode),
    ...hostOptions(host),
    ...withoutForwards,
    '-N',
  ]
}

/** The arguments of `ssh` for a tunnel. The caller appends the forward and the destination. */
export const buildTunnelBaseArgs = (config: DialConfig, dial: DialOptions): string[] => [
  ...dialArgs(config, dial),
  ...(dial.controlPath === undefined ? keepAliveOptions : withoutConfiguration),
  ...options('ExitOnForwardFailure=yes'),
]

export interface ForwardTarget {
  localPort: number
  remoteHost: string
  remotePort: number
}

export const forwardSpec = ({ localPort, remoteHost, remotePort }: ForwardTarget): string =>
  `127.0.0.1:${localPort}:${remoteHost.includes(':') ? `[${remoteHost}]` : remoteHost}:${remotePort}`

export const buildPortForwardArgs = (config: DialConfig, forward: ForwardTarget, dial: DialOptions): string[] => [
  ...dialArgs(config, dial),
  ...(dial.controlPath === undefined ? [] : withoutConfiguration),
  ...options('ExitOnForwardFailure=yes'),
  '-N',
  '-L',
  forwardSpec(forward),
  '--',
  sshDestination(config),
]

export interface HostKeyCapture {
  host: string
  port?: number | undefined
  knownHostsPath: string
  connectTimeoutSeconds: number
}

/**
 * The arguments of `ssh` for seeing a host's keys over the same way as a real connection. No method of signing in is
 * left.
 */
export const buildHostKeyCaptureArgs = (capture: HostKeyCapture): string[] => [
  ...options(
    'BatchMode=yes',
    'StrictHostKeyChecking=accept-new',
    `UserKnownHostsFile=${quoteOptionPath(capture.knownHostsPath)}`,
    'GlobalKnownHostsFile=none',
    'HashKnownHosts=no',
    'UpdateHostKeys=no',
    'CheckHostIP=no',
    'PubkeyAuthentication=no',
    'PasswordAuthentication=no',
    'KbdInteractiveAuthentication=no',
    'GSSAPIAuthentication=no',
    'HostbasedAuthentication=no',
    `ConnectTimeout=${capture.connectTimeoutSeconds}`,
  ),
  ...connectOptions,
  ...controlOptions(undefined),
  '-N',
  ...(capture.port ? ['-p', String(capture.port)] : []),
  '--',
  capture.host,
]

/** The arguments of `ssh` for a request to a running master connection, such as `exit`. */
export const buildControlArgs = (
  config: DialConfig,
  controlPath: string,
  request: 'check' | 'exit' | 'forward' | 'cancel',
  args: readonly string[] = [],
): string[] => [
  ...withoutConfiguration,
  '-O',
  request,
  '-o',
  `ControlPath=${quoteOptionPath(controlPath)}`,
  ...args,
  '--',
  sshDestination(config),
]
