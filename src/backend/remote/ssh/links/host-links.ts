import { errorMessage } from '#common/text/error-message.ts'
import { rejectOnAbort } from '#common/async/cancellation.ts'
import { serverKey, type ConnectionConfig } from '#common/remote/connection-config.ts'
import { abortError } from '#backend/foundation/processes/sleep.ts'
import type { AskpassHandle } from '../askpass/askpass-handle.ts'
import type { ConnectCredentials } from '../askpass/credentials.ts'
import { requireSshHost, type DialConfig } from '../dial-config.ts'
import type { ProbeTunnel, SshTunnel } from '../forward/tunnel.ts'
import { nullMaster, type MasterConnection } from '../master-connection.ts'
import {
  isAuthNeeded,
  isAuthRefused,
  isSignInEnded,
  SshBinaryMissingError,
  SshPasswordChangeError,
  SshPromptTimeoutError,
} from '../ssh-errors.ts'
import {
  HostLinkClosedError,
  requireOpen,
  type AskpassShare,
  type ConnectionHints,
  type HostLink,
  type HostLinkFactories,
  type LinkContext,
  type PendingMaster,
  type Prompting,
} from './host-link.ts'
import type { Probe, RemoteOs } from '../session/probing-session.ts'
import { startUpdateSession, type UpdateSession, type UpdateSessionSpec } from './update-session.ts'

/** One use of a shared link. */
export interface HostLinkLease {
  /** Answers this use's questions; absent when none can be answered. */
  readonly askpass: AskpassHandle | undefined
  dialConfig(signal: AbortSignal | undefined): Promise<DialConfig>
  /**
   * Signs in before the first look at the host, if signing in may ask the person. The look then goes through the same
   * connection.
   */
  masterBeforeSniff(signal: AbortSignal | undefined): Promise<MasterConnection | undefined>
  /** Answers whether the host runs Windows. `sniff` runs only when that isn't known yet. */
  detectWindowsTarget(sniff: () => Promise<boolean>): Promise<boolean>
  ensureMaster(signal: AbortSignal | undefined): Promise<MasterConnection>
  /** Ends a master connection through which the host no longer answers, so that the next use makes a new one. */
  dropSilentMaster(signal: AbortSignal | undefined): Promise<void>
  /** @uncalled */
  liveMaster(): MasterConnection | undefined
  openUpdateSession(spec: UpdateSessionSpec, signal: AbortSignal | undefined): Promise<UpdateSessionHold | undefined>
  /** @uncalled */
  liveUpdateSession(): UpdateSession | undefined
  /** Opens a tunnel to the server's port, for all users of the link. */
  openTunnel(daemonPort: number, signal: AbortSignal | undefined): Promise<SshTunnel>
  /** See `SshHostLinkRegistry.openProbeTunnel`. */
  openProbeTunnel(probeFor: (os: RemoteOs) => Probe): Promise<ProbeTunnel | undefined>
  currentTunnel(): SshTunnel | undefined
  /**
   * Whether the failure may come from a wrong memory of the host's system, which an earlier run has noted. It is
   * forgotten then.
   */
  forgetUnprovenTargetOs(failure: unknown): boolean
  release(): Promise<void>
}

export interface UpdateSessionHold {
  readonly session: UpdateSession
  release(): void
}

/** The connections to hosts that windows, installs and updates share. */
export class SshHostLinkRegistry {
  readonly #factories: HostLinkFactories
  readonly #links = new Map<string, HostLink>()
  /** Whether hosts run Windows, as far as this run knows. */
  readonly #windowsTargets = new Map<string, boolean>()
  /** Hosts whose system is only known from an earlier run. */
  readonly #unprovenOs = new Set<string>()

  constructor(factories: HostLinkFactories) {
    this.#factories = factories
  }

  async acquire(config: ConnectionConfig, credentials: ConnectCredentials, forwardKey: string): Promise<HostLinkLease> {
    requireSshHost(config)
    const hostKey = serverKey(config)!
    const link = this.#findOrCreate(hostKey, config, credentials, forwardKey)
    link.refCount += 1
    try {
      const share = await this.shareFor(link, credentials)
      const { password, passphrases, memory, prompter } = credentials
      const prompting = prompter && memory ? { prompter, memory } : undefined
      const context: LinkContext = { share, password, passphrases, memory, prompting }
      if (share) share.refs += 1
      return this.#createLease(link, context)
    } catch (err) {
      await this.release(link)
      throw err
    }
  }

  /** Lets a window join the connection that another one has open. */
  joinLive(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
  ): { tunnel: SshTunnel; controlPath?: string; release(): Promise<void> } | undefined {
    const link = this.#links.get(linkKey(config, credentials))
    const tunnel = link?.tunnel
    if (!link || !tunnel || link.closed || link.refCount === 0 || link.pendingTunnel || link.pendingMaster)
      return undefined
    if (tunnel.isDead() || tunnel.controlPath !== link.master?.controlPath) return undefined
    link.refCount += 1
    return {
      tunnel,
      ...(tunnel.controlPath !== undefined && { controlPath: tunnel.controlPath }),
      release: this.#releaseOnce(link),
    }
  }

  /** The answers to questions of this use's clients. A master connection that is being made has answers of its own. */
  async shareFor(link: HostLink, credentials: ConnectCredentials): Promise<AskpassShare | undefined> {
    const { password, passphrases, memory, prompter } = credentials
    const { config, askpasses } = link
    const isProvenWindows = link.isWindowsTarget === true && !this.#unprovenOs.has(link.hostKey)
    let own: AskpassHandle | undefined
    if (!this.#factories.hasMaster()) {
      // Each client signs in by itself, so each may have to ask.
      if (memory && prompter)
        own = await this.#factories.preparePromptingAskpass(config, credentials, { memory, prompter })
    } else if (memory && !(isProvenWindows && !password && !passphrases)) {
      own = await this.#factories.prepareConnectAnswersAskpass(config, { ...credentials, memory })
    }
    if (own) {
      const share: AskpassShare = {
        key: `own\n${askpasses.size}\n${performance.now()}`,
        own: true,
        askpass: own,
        refs: 0,
      }
      askpasses.set(share.key, share)
      return share
    }
    if (!password) return undefined
    const key = `password\n${password}`
    const known = askpasses.get(key)
    if (known) return known
    const askpass = await this.#factories.prepareAskpass(password, config)
    // Another use may have made one meanwhile.
    const made = askpasses.get(key)
    if (made || !askpass) {
      await askpass?.cleanup()
      return made
    }
    const share: AskpassShare = { key, own: false, askpass, refs: 0 }
    askpasses.set(key, share)
    return share
  }

  async detectWindowsTarget(link: HostLink, sniff: () => Promise<boolean>): Promise<boolean> {
    if (link.isWindowsTarget !== undefined) return link.isWindowsTarget
    await link.sniffing?.catch(() => {})
    // Set by the look that was waited for.
    const found = link.isWindowsTarget as boolean | undefined
    if (found !== undefined) return found
    const sniffing = sniff()
    link.sniffing = sniffing
    try {
      const isWindows = await sniffing
      link.isWindowsTarget = isWindows
      this.#windowsTargets.set(link.hostKey, isWindows)
      this.#unprovenOs.delete(link.hostKey)
      this.#saveHints(link, { windowsTarget: isWindows })
      // The server of a Windows host takes no second command on a connection.
      if (isWindows) await this.#dropMaster(link)
      return isWindows
    } finally {
      if (link.sniffing === sniffing) link.sniffing = undefined
    }
  }

  async ensureMaster(link: HostLink, context: LinkContext, signal: AbortSignal | undefined): Promise<MasterConnection> {
    requireOpen(link)
    if (!this.#factories.hasMaster()) return nullMaster
    const prompting = context.prompting?.prompter.isOpen() ? context.prompting : undefined
    for (let hasRetried = false; ; hasRetried = true) {
      requireOpen(link)
      const pending = link.pendingMaster ?? this.startMaster(link, context, prompting)
      try {
        return await rejectOnAbort(pending.promise, signal)
      } catch (err) {
        if (signal?.aborted) throw abortError(signal)
        const couldAsk = prompting?.prompter.isOpen() && !pending.prompts
        const needsAnswer = isAuthRefused(err) || isAuthNeeded(err) || isSignInEnded(err)
        if (hasRetried || !couldAsk || !needsAnswer) throw err
      }
    }
  }

  startMaster(link: HostLink, context: LinkContext, prompting: Prompting | undefined): PendingMaster {
    const { share } = context
    if (share) share.refs += 1
    const started = this.#startMaster(link, context, prompting)
    const pending: PendingMaster = {
      prompts: prompting !== undefined,
      promise: started.finally(async () => {
        if (link.pendingMaster === pending) link.pendingMaster = undefined
        await releaseShare(link, share)
      }),
    }
    link.pendingMaster = pending
    // Whoever waits for it hears of the failure; the last of them may have left.
    pending.promise.catch(() => {})
    return pending
  }

  async #startMaster(
    link: HostLink,
    context: LinkContext,
    prompting: Prompting | undefined,
  ): Promise<MasterConnection> {
    const { config, abort } = link
    const { share, password, passphrases, memory } = context
    const factories = this.#factories
    const dialConfig = await factories.resolveDialAlias(config, !!password, abort.signal)
    requireOpen(link)
    if (link.master) {
      if (await factories.isMasterAlive(dialConfig, link.master)) return link.master
      await this.#dropMaster(link)
      requireOpen(link)
    }

    const credentials = { password, passphrases, memory }
    let askpass: AskpassHandle | undefined
    if (prompting && (await factories.canPrompt()))
      askpass = await factories.preparePromptingAskpass(config, credentials, prompting)
    // With a memory, the share answers what the person typed before.
    else if (passphrases && !memory) askpass = await factories.prepareSessionAnswersAskpass(config, credentials)
    if (!askpass && !share?.own) askpass = await factories.prepareMasterAskpass(password, config)
    try {
      requireOpen(link)
      const master = await factories.startMaster(dialConfig, askpass ?? share?.askpass, abort.signal)
      if (link.closed) {
        await master.cleanup()
        throw new HostLinkClosedError()
      }
      link.master = master
      return master
    } catch (err) {
      if (link.closed) throw new HostLinkClosedError()
      throw err
    } finally {
      await askpass?.cleanup()
    }
  }

  async dropSilentMaster(link: HostLink): Promise<void> {
    const { master, config, abort } = link
    if (!master) return
    const dialConfig = await this.#factories.resolveDialAlias(config, false, abort.signal)
    const isAnswering = await this.#factories.isMasterAnswering(dialConfig, master)
    if (!isAnswering && link.master === master) await this.#dropMaster(link)
  }

  async masterBeforeSniff(
    link: HostLink,
    context: LinkContext,
    signal: AbortSignal | undefined,
  ): Promise<MasterConnection | undefined> {
    const isUnproven = this.#unprovenOs.has(link.hostKey)
    const isNeeded = link.isWindowsTarget === undefined || isUnproven
    if (!this.#factories.hasMaster() || !context.prompting?.prompter.isOpen() || !isNeeded) return undefined
    if (!(await this.#factories.canPrompt())) return undefined
    if (isUnproven && !link.sniffing) link.isWindowsTarget = undefined
    try {
      return await this.ensureMaster(link, context, signal)
    } catch (err) {
      if (link.closed || signal?.aborted || isFinal(err)) throw err
      console.error(
        '[ssh:link] master before the OS check failed; checking the OS on its own connection:',
        errorMessage(err),
      )
      return undefined
    }
  }

  /**
   * Opens a session for the steps of an update. Only where clients can't share a connection, and for hosts that are
   * known to have a POSIX shell.
   */
  async openUpdateSession(
    link: HostLink,
    spec: UpdateSessionSpec,
    context: LinkContext,
    signal: AbortSignal | undefined,
  ): Promise<UpdateSessionHold | undefined> {
    if (signal?.aborted) throw abortError(signal)
    if (this.#factories.hasMaster() || link.closed || link.isWindowsTarget !== false) return undefined
    let session = link.updateSession
    if (!session || session.isOver) {
      const dialConfig = await this.#factories.resolveDialAlias(link.config, !!context.password, link.abort.signal)
      requireOpen(link)
      session = startUpdateSession(dialConfig, context.share?.askpass, spec, link.abort.signal)
      link.updateSession = session
    }
    const release = session.hold()
    try {
      if (await rejectOnAbort(session.ready, signal)) return { session, release }
      release()
      return undefined
    } catch (err) {
      release()
      throw err
    }
  }

  async openTunnel(
    link: HostLink,
    daemonPort: number,
    context: LinkContext,
    signal: AbortSignal | undefined,
  ): Promise<SshTunnel> {
    requireOpen(link)
    while (link.pendingTunnel) await link.pendingTunnel.catch(() => {})
    const current = link.tunnel
    const isUsable = current?.daemonPort === daemonPort && current.controlPath === link.master?.controlPath
    if (current && isUsable && !current.isDead()) return current
    return this.#share(link, this.#openTunnel(link, daemonPort, context), signal)
  }

  /**
   * Probes a host and opens a tunnel to its server with one sign-in, where clients can't share a connection. It counts
   * on the server still having its last port; nothing when that port isn't known, or a tunnel exists already.
   */
  async openProbeTunnel(
    link: HostLink,
    probeFor: (os: RemoteOs) => Probe,
    context: LinkContext,
  ): Promise<ProbeTunnel | undefined> {
    const { config, abort, hostKey, isWindowsTarget } = link
    const { daemonPort } = this.#factories.readHints(hostKey)
    const isThere = link.tunnel !== undefined || link.pendingTunnel !== undefined
    if (this.#factories.hasMaster() || isWindowsTarget === undefined || !daemonPort || isThere) return undefined
    const dialConfig = await this.#factories.resolveDialAlias(config, !!context.password, abort.signal)
    requireOpen(link)
    const os = isWindowsTarget ? 'windows' : 'posix'
    const { askpass } = context.share ?? {}
    const way = await this.#factories.openProbeTunnel(dialConfig, daemonPort, askpass, os, probeFor(os), abort.signal)
    const serve = async () => this.#adoptTunnel(link, await way.serve(abort.signal))
    return { ...way, serve: (signal) => this.#share(link, serve(), signal) }
  }

  /** Lets other users of the link wait for a tunnel that is being opened, and take it, too. */
  #share(link: HostLink, opening: Promise<SshTunnel>, signal: AbortSignal | undefined): Promise<SshTunnel> {
    link.pendingTunnel = opening
    opening
      .catch(() => {})
      .finally(() => {
        if (link.pendingTunnel === opening) link.pendingTunnel = undefined
      })
    return rejectOnAbort(opening, signal)
  }

  async #openTunnel(link: HostLink, daemonPort: number, context: LinkContext): Promise<SshTunnel> {
    const { config, abort, master } = link
    const dialConfig = await this.#factories.resolveDialAlias(config, !!context.password, abort.signal)
    requireOpen(link)
    const { askpass } = context.share ?? {}
    return this.#adoptTunnel(
      link,
      await this.#factories.openTunnel(dialConfig, daemonPort, askpass, master?.controlPath, abort.signal),
    )
  }

  #adoptTunnel(link: HostLink, tunnel: SshTunnel): SshTunnel {
    if (link.closed) {
      tunnel.close()
      throw new HostLinkClosedError()
    }
    const old = link.tunnel
    link.tunnel = tunnel
    if (old) {
      this.#factories.retargetForward(link.forwardKey, old.localPort, tunnel.localPort)
      old.close()
    }
    this.#saveHints(link, { daemonPort: tunnel.daemonPort })
    return tunnel
  }

  #saveHints({ hostKey }: HostLink, found: ConnectionHints): void {
    this.#factories.saveHints(hostKey, { ...this.#factories.readHints(hostKey), ...found })
  }

  async release(link: HostLink): Promise<void> {
    link.refCount -= 1
    if (link.refCount > 0) return
    link.closed = true
    if (this.#links.get(link.key) === link) this.#links.delete(link.key)
    link.abort.abort(new HostLinkClosedError())
    const { tunnel, updateSession, askpasses } = link
    if (tunnel) {
      this.#factories.retargetForward(link.forwardKey, tunnel.localPort, undefined)
      // The master takes the port along.
      tunnel.close({ cancelForward: false })
    }
    await Promise.all([
      updateSession?.end(),
      this.#dropMaster(link),
      // It was aborted, and ends what it started.
      link.pendingMaster?.promise.catch(() => {}),
      ...[...askpasses.values()].map(({ askpass }) => askpass.cleanup()),
    ])
    askpasses.clear()
  }

  #findOrCreate(
    hostKey: string,
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    forwardKey: string,
  ): HostLink {
    const key = linkKey(config, credentials)
    const known = this.#links.get(key)
    if (known) return known
    if (!this.#windowsTargets.has(hostKey)) {
      const { windowsTarget: hint } = this.#factories.readHints(hostKey)
      if (hint !== undefined) {
        this.#windowsTargets.set(hostKey, hint)
        this.#unprovenOs.add(hostKey)
      }
    }
    const link: HostLink = {
      key,
      hostKey,
      config,
      forwardKey,
      refCount: 0,
      closed: false,
      abort: new AbortController(),
      isWindowsTarget: this.#windowsTargets.get(hostKey),
      sniffing: undefined,
      askpasses: new Map(),
      master: undefined,
      pendingMaster: undefined,
      tunnel: undefined,
      pendingTunnel: undefined,
      updateSession: undefined,
    }
    this.#links.set(key, link)
    return link
  }

  async #dropMaster(link: HostLink): Promise<void> {
    const { master } = link
    link.master = undefined
    await master?.cleanup()
  }

  #releaseOnce(link: HostLink, share?: AskpassShare): () => Promise<void> {
    let released: Promise<void> | undefined
    return () => (released ??= releaseShare(link, share).then(() => this.release(link)))
  }

  #createLease(link: HostLink, context: LinkContext): HostLinkLease {
    const { share, password } = context
    return {
      askpass: share?.askpass,
      dialConfig: (signal) =>
        rejectOnAbort(this.#factories.resolveDialAlias(link.config, !!password, link.abort.signal), signal),
      masterBeforeSniff: (signal) => this.masterBeforeSniff(link, context, signal),
      detectWindowsTarget: (sniff) => this.detectWindowsTarget(link, sniff),
      ensureMaster: (signal) => this.ensureMaster(link, context, signal),
      dropSilentMaster: (signal) => rejectOnAbort(this.dropSilentMaster(link), signal),
      liveMaster: () => link.master,
      openUpdateSession: (spec, signal) => this.openUpdateSession(link, spec, context, signal),
      liveUpdateSession: () => (link.updateSession?.isOver ? undefined : link.updateSession),
      openTunnel: (daemonPort, signal) => this.openTunnel(link, daemonPort, context, signal),
      openProbeTunnel: (probeFor) => this.openProbeTunnel(link, probeFor, context),
      currentTunnel: () => link.tunnel,
      forgetUnprovenTargetOs: (failure) => {
        if (isFinal(failure) || !this.#unprovenOs.delete(link.hostKey)) return false
        this.#windowsTargets.delete(link.hostKey)
        link.isWindowsTarget = undefined
        return true
      },
      release: this.#releaseOnce(link, share),
    }
  }
}

/** The key of a shared link. Somebody who signs in otherwise, or trusts other host keys, has a link of their own. */
const linkKey = (config: ConnectionConfig, { password }: ConnectCredentials) =>
  JSON.stringify([serverKey(config), config.sshAlias, config.sshIdentityFile, config.knownHostsPath, password])

/** Whether another way to the host would fail for the same reason. */
const isFinal = (failure: unknown) =>
  isAuthNeeded(failure) ||
  isSignInEnded(failure) ||
  failure instanceof SshPromptTimeoutError ||
  failure instanceof SshPasswordChangeError ||
  failure instanceof SshBinaryMissingError

async function releaseShare(link: HostLink, share: AskpassShare | undefined): Promise<void> {
  if (!share) return
  share.refs -= 1
  if (share.refs > 0) return
  link.askpasses.delete(share.key)
  await share.askpass.cleanup()
}
