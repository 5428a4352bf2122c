import type { TerminalActionReceipt } from '#common/terminal/actions.ts'
import type { BackendEventPayloads } from '#contract/events.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import type { TerminalChannel } from '../channel/terminal-channel.ts'
import type { TerminalSize, TerminalSurface } from './surface.ts'
import type { ViewLease } from './view-lease.ts'

export type ClaimMode = 'take' | 'if-vacant'

/** A claim without an answer is repeated after this time. */
const pendingClaimMs = 3000

export interface ViewControlOptions {
  client: Pick<BackendClient, 'terminal'>
  lease: ViewLease
  surface: TerminalSurface
  exited: () => boolean
  /** Whether the person works in this view, and looks at it. */
  isWanted: () => boolean
  channel: () => TerminalChannel | undefined
  changed: () => void
  dropped: (chars: number) => void
}

interface AttachOutcome {
  controlViewId: string | undefined
  claim: TerminalActionReceipt | undefined
  mode: ClaimMode | undefined
  /** The size that was claimed. */
  measured: TerminalSize | undefined
  wanted: boolean
}

/**
 * Decides whether this view controls its terminal, which means that it sets the size and can type. Of several views
 * only the one in which a person works does; the others show the terminal at its current size.
 */
export class ViewControl {
  readonly #options: ViewControlOptions
  #isInControl = false
  #isReady = false
  #isClaiming = false
  #isRequestOut = false
  #isTakeRequested = false
  #deferred: ClaimMode | undefined
  #pendingTimer: ReturnType<typeof setTimeout> | undefined
  #attach = 0
  #terminalSize: TerminalSize | undefined
  #appliedSize: TerminalSize | undefined

  constructor(options: ViewControlOptions) {
    this.#options = options
  }

  get role(): 'control' | 'claiming' | 'passive' {
    if (this.#isInControl) return 'control'
    return this.#isClaiming ? 'claiming' : 'passive'
  }

  get wantsControl(): boolean {
    return this.#options.isWanted() || this.#isTakeRequested
  }

  /** Call it when a new attach begins. Answers to earlier claims are ignored from then on. */
  begin(): void {
    this.#attach++
    this.#isReady = false
    this.#isClaiming = false
    this.#isRequestOut = false
    clearTimeout(this.#pendingTimer)
  }

  noteSize(size: TerminalSize): void {
    this.#terminalSize = size
  }

  /** Takes over whether an attach has made this view the controlling one. */
  settleViewRole({ controlViewId, claim, mode, measured, wanted }: AttachOutcome): void {
    const { lease, exited, channel } = this.#options
    this.#isReady = true
    this.#isInControl = controlViewId === lease.viewId && !exited()
    if (this.#isInControl) {
      this.#isTakeRequested = false
      if (claim?.status === 'applied' && measured) this.#terminalSize = this.#appliedSize = measured
      void channel()?.resume()
      this.fit()
    } else if (wanted) {
      if (claim?.status === 'pending') {
        this.#isClaiming = true
        this.#awaitClaim('take')
      } else if (claim && claim.status !== 'applied') this.#refused()
      else void this.claimViewGeometry('take')
    } else if (this.wantsControl) void this.claimViewGeometry('take')
    else {
      const isPending = mode === 'if-vacant' && claim?.status === 'pending'
      if (!claim && controlViewId === undefined) {
        channel()?.suspend('passive')
        void this.claimViewGeometry('if-vacant')
      } else {
        if (!isPending) this.#dropHeld()
        channel()?.suspend('passive')
        if (isPending) this.#awaitClaim('if-vacant')
      }
    }
    this.#options.changed()
  }

  async claimViewGeometry(mode: ClaimMode): Promise<void> {
    const { client, lease, surface, exited, channel, changed } = this.#options
    const { binding } = lease
    if (!this.#isReady || !binding || this.#isInControl || this.#isClaiming || exited()) return
    const size = surface.measure()
    if (!size) {
      this.#deferred = mode === 'take' || this.#deferred === 'take' ? 'take' : 'if-vacant'
      this.#showTerminalSize()
      return
    }
    const attach = this.#attach
    this.#deferred = undefined
    this.#isClaiming = this.#isRequestOut = true
    clearTimeout(this.#pendingTimer)
    surface.showSize(size)
    changed()
    const receipt = await client.terminal
      .claimGeometry(binding, size.cols, size.rows, mode === 'if-vacant')
      .catch((err: unknown) => {
        pageLog('terminal', 'claimGeometry failed', { err, terminalId: binding.terminalId }, 'warn')
        return undefined
      })
    if (attach !== this.#attach) return
    this.#isRequestOut = false
    // The event that gives this view control may have come before the answer.
    if (this.#isInControl) return
    if (receipt?.status === 'applied') {
      this.#gain(size)
      void channel()?.resume()
    } else if (receipt?.status === 'pending') this.#awaitClaim(mode)
    else {
      this.#isClaiming = false
      if (receipt?.code === 'control-held' && this.wantsControl) return this.claimViewGeometry('take')
      this.#showTerminalSize()
      this.#refused()
    }
    changed()
  }

  onGeometryChanged({
    terminalId,
    incarnation,
    cols,
    rows,
    controlViewId,
  }: BackendEventPayloads['terminal-geometry-changed']): void {
    const { lease, surface, exited, channel, isWanted, changed } = this.#options
    const { binding } = lease
    if (binding?.terminalId !== terminalId || binding.incarnation !== incarnation) return
    const size = { cols, rows }
    this.#terminalSize = size
    const isOurs = controlViewId === binding.viewId
    if (this.#isInControl && controlViewId != null && !isOurs) {
      this.#isInControl = false
      channel()?.suspend('passive')
      surface.showSize(size)
    } else if (!this.#isInControl && isOurs && this.#isReady && !exited()) {
      this.#gain(size)
      surface.showSize(size)
      void channel()?.resume()
      this.fit()
    } else {
      const isAwaited = this.#isRequestOut && !isOurs
      // While a window is dragged, news of an earlier size would make the text jump.
      const isOutdated = this.#isInControl && !isSameSize(this.#appliedSize, size)
      if (this.#isReady && !isAwaited && !isOutdated) surface.showSize(size)
      if (controlViewId == null) {
        this.#isInControl = false
        void this.claimViewGeometry(isWanted() ? 'take' : 'if-vacant')
      }
    }
    changed()
  }

  /** Call it when the view's size has changed, or can be measured for the first time. */
  fit(): void {
    const { surface, channel, exited } = this.#options
    const size = surface.measure()
    if (!size) return
    if (this.#isInControl) {
      if (isSameSize(this.#appliedSize, size)) return
      this.#appliedSize = size
      surface.showSize(size)
      channel()?.resize(size.cols, size.rows)
    } else if (this.#deferred) void this.claimViewGeometry(this.#deferred)
    else if (exited() && this.#terminalSize) surface.showSize(this.#terminalSize)
  }

  /** Claims control, because a person has begun to work in this view or has asked for it. */
  take(isAsked = false): void {
    if (this.#isInControl) return
    this.#isTakeRequested ||= isAsked
    if (this.wantsControl) void this.claimViewGeometry('take')
  }

  dispose(): void {
    this.begin()
  }

  #gain(size: TerminalSize) {
    clearTimeout(this.#pendingTimer)
    this.#isInControl = true
    this.#isClaiming = false
    this.#isTakeRequested = false
    this.#deferred = undefined
    this.#terminalSize = this.#appliedSize = size
  }

  /** The claim was refused, so the view stays passive. */
  #refused() {
    this.#isClaiming = false
    this.#isTakeRequested = false
    this.#dropHeld()
    this.#options.channel()?.suspend('passive')
  }

  #awaitClaim(mode: ClaimMode) {
    clearTimeout(this.#pendingTimer)
    this.#pendingTimer = setTimeout(() => {
      if (this.#isInControl) return
      this.#isClaiming = false
      void this.claimViewGeometry(mode)
    }, pendingClaimMs)
  }

  #showTerminalSize() {
    if (this.#terminalSize) this.#options.surface.showSize(this.#terminalSize)
  }

  #dropHeld() {
    const chars = this.#options.channel()?.discard() ?? 0
    if (chars > 0) this.#options.dropped(chars)
  }
}

const isSameSize = (one: TerminalSize | undefined, other: TerminalSize) =>
  one !== undefined && one.cols === other.cols && one.rows === other.rows
