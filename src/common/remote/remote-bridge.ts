import type { DaemonUsageProbe, KeyUndoReport, RemovalReport } from './cleanup-report.ts'
import type { StageProgress } from './connect-progress.ts'
import type { ConnectionConfig, ConnectionDisplayPatch } from './connection-config.ts'
import type { RestartCost } from './restart-cost.ts'
import type { BuildIds, VersionMismatch, WindowConnectionState } from './window-connection-state.ts'

type Subscribe<Value> = (listener: (value: Value) => void) => () => void

export interface ConnectionCredentials {
  password?: string
}

/** Without `mayAsk`, a connect fails where it would ask the person for a password, a code or the phrase of a key. */
export interface ConnectPromptOptions {
  mayAsk: boolean
}

/** A machine that isn't saved yet: a host of the person's SSH configuration, or a WSL distribution. */
export interface FoundMachine {
  type: 'ssh' | 'wsl'
  label: string
  detail?: string
  configFragment: Omit<ConnectionConfig, 'id'>
}

export interface LocalSshKey {
  privatePath: string
  publicPath?: string
}

export interface SshToolchain {
  ssh: boolean
  sshKeygen: boolean
  sshKeyscan: boolean
}

export interface ConnectionTestResult {
  ok: boolean
  /** What ssh wrote, for the person; empty when all is well. */
  stderr: string
}

export interface KeyInstallResult extends ConnectionTestResult {
  /** The new private key, when it works. */
  sshIdentityFile?: string
}

export interface HostKeys {
  /** Lines for a file of known hosts. */
  raw: string
  /** The fingerprint of a key, such as `SHA256:…`. */
  fingerprint: string
}

export interface HostAddress {
  sshHost: string
  sshPort?: number
  /** Dialled in place of the address. */
  sshAlias?: string
}

export interface RemovalOptions {
  knownHosts: boolean
  localKey: boolean
  remoteAuthorizedKeys: boolean
  remoteUninstall: boolean
  forceRemoteUninstall: boolean
}

/** Another host that a window could show. A host's own page learns no more of it than that. */
export interface SwitchTarget extends Pick<ConnectionConfig, 'id' | 'name' | 'type' | 'accent'> {
  /** A window that shows it already. */
  focusWindowId: number | null
}

export interface HostLiveStatus {
  rtt: number | null
  buildIds?: BuildIds
  versionMismatch?: VersionMismatch
  /** Null when the server didn't answer. */
  sessions: readonly { id: string }[] | null
}

export interface PortForwardRequest {
  remotePort: number
  /** The address as the host itself sees it; default 127.0.0.1. */
  remoteHost?: string
}

export interface PortForward extends PortForwardRequest {
  localPort: number
}

export type PortForwardAnswer =
  | { status: 'forwarded'; remotePort: number; localPort: number }
  | { status: 'unavailable' }
  /** The window shows this machine: the port is already here. */
  | { status: 'not-applicable' }

export interface WindowConnectProgress {
  windowId: number
  configId?: string
  name?: string
  /** Null when nothing is under way any more. */
  progress: StageProgress | null
  /** False for the connect of a window that was opened from this one. */
  ownWindow?: boolean
  /** Why the other window opens, where nobody asked for it in this one. */
  reason?: 'deep-link'
}

export interface CodexImportOptions {
  /** Copies the login also over a newer one there. */
  forceOverwrite?: boolean
  accountId?: string
}

/** What a desktop window offers its page of connections to other machines. A member may be missing in an older desktop. */
export interface RemoteBridge {
  getSaved(): Promise<readonly ConnectionConfig[]>
  onSavedChanged: Subscribe<void>
  listTargets(kind: FoundMachine['type']): Promise<readonly FoundMachine[]>
  listSwitchTargets?(): Promise<readonly SwitchTarget[]>
  save(config: ConnectionConfig): Promise<void>
  /** Saves both the connection and the host's keys, or neither. */
  saveWithHostKey(input: { config: ConnectionConfig; hostKeys: string }): Promise<void>
  remove(id: string): Promise<void>
  removeWithCleanup(id: string, options: RemovalOptions, password?: string): Promise<RemovalReport>
  previewAuthorizedKeysCleanup(config: ConnectionConfig, password?: string): Promise<{ warning?: string }>
  probeDaemonUsage(config: ConnectionConfig, password?: string): Promise<DaemonUsageProbe>
  hostLiveStatus?(id: string): Promise<HostLiveStatus | undefined>
  /** Changes how the host that this window shows is displayed. */
  setOwnDisplay?(display: ConnectionDisplayPatch): Promise<void>

  openTargetWindow(
    config: ConnectionConfig,
    credentials?: ConnectionCredentials,
    prompts?: ConnectPromptOptions,
    postConnectRoute?: string,
  ): Promise<void>
  openTargetHere(
    config: ConnectionConfig,
    credentials?: ConnectionCredentials,
    postConnectRoute?: string,
    prompts?: ConnectPromptOptions,
  ): Promise<void>
  /** Connects by id alone, once for each input of the person: also for the page of another machine. */
  connectSavedHere?(id: string): Promise<void>
  connectSavedWindow?(id: string): Promise<void>
  disconnect(): Promise<void>

  updateServer(config: ConnectionConfig, options?: { replaceWithThisBuild: boolean }): Promise<void>
  restartServer(config: ConnectionConfig): Promise<void>
  stopOwnServer(): Promise<void>
  /** Null when the server can't be asked. */
  getRestartCost(config: ConnectionConfig): Promise<RestartCost | null>
  /** @uncalled */
  reloadOwnDocument(): Promise<boolean>
  /** Takes the Codex login of the desktop's computer to the host that this window shows, once the person agrees. */
  importCodexLogin?(options?: CodexImportOptions): Promise<void>

  detectSshToolchain(): Promise<SshToolchain>
  listLocalSshKeys(): Promise<readonly LocalSshKey[]>
  /** The host's keys; undefined when it shows none. */
  getHostFingerprint(host: HostAddress): Promise<HostKeys | undefined>
  /** Answers the file's path. */
  writeKnownHosts(input: { id: string; raw: string }): Promise<string>
  testSshConnection(config: ConnectionConfig, credentials?: ConnectionCredentials): Promise<ConnectionTestResult>
  installSshKeyWithPassword(request: { config: ConnectionConfig; password: string }): Promise<KeyInstallResult>
  /** The password takes the key from the host where the key itself doesn't let in. */
  rollbackSshKeyInstall(install: {
    config: ConnectionConfig
    sshIdentityFile: string
    password?: string
  }): Promise<KeyUndoReport>
  /** Answers the ids of the connections whose key file is gone. */
  pruneStaleIdentities(): Promise<readonly string[]>

  getState(): Promise<WindowConnectionState | null>
  onStateChanged: Subscribe<{ state: WindowConnectionState }>
  getConnectProgress?(): Promise<WindowConnectProgress | null>
  onConnectProgress?: Subscribe<WindowConnectProgress>

  openPortForward?(request: PortForwardRequest): Promise<PortForwardAnswer>
  closePortForward?(request: PortForwardRequest): Promise<void>
  listPortForwards?(): Promise<readonly PortForward[]>
  onPortForwardsChanged?: Subscribe<{ forwards: readonly PortForward[] }>
}
