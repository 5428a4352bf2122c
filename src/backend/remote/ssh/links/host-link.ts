import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { AskpassHandle } from '../askpass/askpass-handle.ts'
import type { ConnectCredentials, CredentialMemory, SessionPassphrases, SshPrompter } from '../askpass/credentials.ts'
import type { DialConfig } from '../dial-config.ts'
import type { ProbeTunnel, SshTunnel } from '../forward/tunnel.ts'
import type { MasterConnection } from '../master-connection.ts'
import type { Probe, RemoteOs } from '../session/probing-session.ts'
import type { UpdateSession } from './update-session.ts'

/** What all that talk to one host with the same credentials share, so that the person signs in once for all of them. */
export interface HostLink {
  readonly key: string
  readonly hostKey: string
  readonly config: ConnectionConfig
  /** Of the loopback forward through which windows load the server's pages. */
  readonly forwardKey: string
  refCount: number
  closed: boolean
  /** Of everything that the link started. */
  readonly abort: AbortController
  /** Undefined while nobody knows. */
  isWindowsTarget: boolean | undefined
  sniffing: Promise<boolean> | undefined
  readonly askpasses: Map<string, AskpassShare>
  master: MasterConnection | undefined
  pendingMaster: PendingMaster | undefined
  tunnel: SshTunnel | undefined
  pendingTunnel: Promise<SshTunnel> | undefined
  updateSession: UpdateSession | undefined
}

export interface AskpassShare {
  readonly key: string
  /** Made for one use of the link; others are for all with the same password. */
  readonly own: boolean
  readonly askpass: AskpassHandle
  refs: number
}

export interface PendingMaster {
  readonly promise: Promise<MasterConnection>
  /** It may ask the person. */
  readonly prompts: boolean
}

/** Whom to ask, and where to keep the answers. */
export interface Prompting {
  readonly prompter: SshPrompter
  readonly memory: CredentialMemory
}

/** With what one use of a link signs in. */
export interface LinkContext {
  readonly share: AskpassShare | undefined
  readonly password: string | undefined
  readonly passphrases: SessionPassphrases | undefined
  readonly memory: CredentialMemory | undefined
  readonly prompting: Prompting | undefined
}

/** What the links are made of. */
export interface HostLinkFactories {
  hasMaster(): boolean
  /** Whether a window could show a question now. */
  canPrompt(): Promise<boolean>
  resolveDialAlias(config: ConnectionConfig, withPassword: boolean, signal: AbortSignal): Promise<DialConfig>
  prepareAskpass(password: string, config: ConnectionConfig): Promise<AskpassHandle | undefined>
  prepareConnectAnswersAskpass(
    config: ConnectionConfig,
    credentials: ConnectCredentials & { memory: CredentialMemory },
  ): Promise<AskpassHandle | undefined>
  prepareSessionAnswersAskpass(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
  ): Promise<AskpassHandle | undefined>
  prepareMasterAskpass(password: string | undefined, config: ConnectionConfig): Promise<AskpassHandle | undefined>
  preparePromptingAskpass(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    prompting: Prompting,
  ): Promise<AskpassHandle | undefined>
  isMasterAlive(config: DialConfig, master: MasterConnection): Promise<boolean>
  isMasterAnswering(config: DialConfig, master: MasterConnection): Promise<boolean>
  startMaster(config: DialConfig, askpass: AskpassHandle | undefined, signal: AbortSignal): Promise<MasterConnection>
  openTunnel(
    config: DialConfig,
    daemonPort: number,
    askpass: AskpassHandle | undefined,
    controlPath: string | undefined,
    signal: AbortSignal,
  ): Promise<SshTunnel>
  /** Points the forward that leads to `localPort` at another port, or at none. */
  retargetForward(forwardKey: string, localPort: number, target: number | undefined): void
  openProbeTunnel(
    config: DialConfig,
    daemonPort: number,
    askpass: AskpassHandle | undefined,
    os: RemoteOs,
    probe: Probe,
    signal: AbortSignal,
  ): Promise<ProbeTunnel>
  readHints(hostKey: string): ConnectionHints
  saveHints(hostKey: string, hints: ConnectionHints): void
}

/** What earlier connects found out about a host. */
export interface ConnectionHints {
  windowsTarget?: boolean
  daemonPort?: number
}

/** The last window that used the link has left it. */
export class HostLinkClosedError extends Error {
  override readonly name = 'HostLinkClosedError'

  constructor() {
    super('The connection to the host was closed')
  }
}

export function requireOpen(link: HostLink): void {
  if (link.closed) throw new HostLinkClosedError()
}
