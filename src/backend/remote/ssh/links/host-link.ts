import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { AskpassHandle } from '../askpass/askpass-handle.ts'
import type { ConnectCredentials, CredentialMemory, SessionPassphrases, SshPrompter } from '../askpass/credentials.ts'
import type { DialConfig } from '../dial-config.ts'
import type { ProbeTunnel, SshTunnel } from '../forward/tunnel.ts'
import type { MasterConnection } from '../master-connection.ts'
import type { Probe, RemoteOs } from '../session/probing-session.ts'
import type { UpdateSession } from './update-session.ts'

/**
 * The connection to one host that all its users with the same credentials share, so that the person signs in only once.
 */
export interface HostLink {
  readonly key: string
  readonly hostKey: string
  readonly config: ConnectionConfig
  /** The key of the loopback forward through which windows load the server's pages. */
  readonly forwardKey: string
  refCount: number
  closed: boolean
  /** Aborts everything that the link has started. */
  readonly abort: AbortController
  /** Undefined while it isn't known. */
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
  /** Whether this answers for one use of the link only. Others are shared by all uses with the same password. */
  readonly own: boolean
  readonly askpass: AskpassHandle
  refs: number
}

export interface PendingMaster {
  readonly promise: Promise<MasterConnection>
  /** Whether this sign-in may ask the person. */
  readonly prompts: boolean
}

/** Who asks the person, and where the answers are kept. */
export interface Prompting {
  readonly prompter: SshPrompter
  readonly memory: CredentialMemory
}

/** The credentials of one use of a link. */
export interface LinkContext {
  readonly share: AskpassShare | undefined
  readonly password: string | undefined
  readonly passphrases: SessionPassphrases | undefined
  readonly memory: CredentialMemory | undefined
  readonly prompting: Prompting | undefined
}

/** Creates the connections that links consist of. Tests replace them. */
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
