import type { TerminalAttachRequest, TerminalAttachResult, TerminalReplay } from '#common/terminal/views.ts'
import type { BackendClient, Unsubscribe } from '#ui/foundation/client/backend-client.ts'
import { errorCodeOf, isMethodNotOffered } from '#ui/foundation/client/errors.ts'
import { logFailure, pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import type { DroppedTerminalInput } from '../channel/dropped-input.ts'
import { createTerminalChannel, type ChannelStatus, type TerminalChannel } from '../channel/terminal-channel.ts'
import { traceTerminalAttach, type AttachReason, type TerminalTrace } from './attach-trace.ts'
import { TerminalOutputSequencer, type TerminalViewCursor } from './output-sequencer.ts'
import type { TerminalSize, TerminalSurface } from './surface.ts'
import { ViewControl, type ClaimMode } from './view-control.ts'
import { ViewLease } from './view-lease.ts'

/** Why a terminal is shown without ordered output: its back end is too old, its host is, or the host never answered. */
export type FallbackReason = 'host' | 'session' | 'undetermined'

export interface TerminalViewState {
  phase: 'loading' | 'reconnecting' | 'ready'
  role: ViewControl['role']
  catchingUp: boolean
  /** The terminal's output is on screen. */
  painted: boolean
  /** Whether typed input has arrived. */
  input: ChannelStatus
  failure?: unknown
}

export interface TerminalViewSessionOptions {
  client: BackendClient
  terminalId: string
  surface: TerminalSurface
  exited: () => boolean
  /** Whether the person works in this view. */
  isActive: () => boolean
  /** Whether the person looks at this window. */
  isAttended: () => boolean
  /** Whether the view is in sight. */
  isVisible: () => boolean
  /** The position of a parked widget's last output. */
  cursor: TerminalViewCursor | undefined
  maxBufferedBytes?: number
  onState: (state: TerminalViewState) => void
  onTruncated: () => void
  onPainted: () => void
  /** Called when the program prints something. */
  onLiveOutput: () => void
  onInputDropped: (dropped: DroppedTerminalInput) => void
  /** Gets what was typed before the view was attached, when the view ends before that. */
  onInputLeft: (text: string) => void
  onFallback: (reason: FallbackReason) => void
  trace: TerminalTrace
}

/** How many bytes of output may wait for the widget before some are left out. */
const defaultMaxBufferedBytes = 1024 * 1024
const retryAttachMs = { first: 250, most: 10_000 }
const catchUpWatchdogMs = 15_000
/** Older lines that were left out are fetched when the program has been quiet for this long. */
const quietMs = 700
/** The most characters that are kept before the first attach. */
const maxEarlyUnits = 64 * 1024
/** How long a closed view may still be sending what was typed in it. */
const maxLeaveMs = 3000

/**
 * One view of a terminal. It shows the output without gaps over any connection, and sends the person's input while it
 * controls the terminal.
 */
export class TerminalViewSession {
  readonly #options: TerminalViewSessionOptions
  readonly #lease: ViewLease
  readonly #control: ViewControl
  readonly #subscriptions: Unsubscribe[]
  #channel: TerminalChannel | undefined
  #sequencer: TerminalOutputSequencer | undefined
  #cursor: TerminalViewCursor | undefined
  #phase: TerminalViewState['phase'] = 'loading'
  #failure: unknown
  #isPainted = false
  #wasReady = false
  #attach = 0
  #catchUp = 0
  #isCatchingUp = false
  /** Older lines were left out, and can be fetched from the back end. */
  #isHistoryMissing = false
  /** Fetch the missing output as soon as the view is attached. */
  #isCatchUpDue = false
  #isTruncationNews = false
  #inputStatus: ChannelStatus = 'open'
  #lastOutputAt = 0
  #attachRetryMs = retryAttachMs.first
  #attachTimer: ReturnType<typeof setTimeout> | undefined
  #watchdog: ReturnType<typeof setTimeout> | undefined
  #historyTimer: ReturnType<typeof setTimeout> | undefined
  #earlyInput = ''
  #isDisposed = false

  constructor(options: TerminalViewSessionOptions) {
    const { client, surface, exited, terminalId } = options
    this.#options = options
    this.#cursor = options.cursor
    this.#lease = new ViewLease(client, () => {
      if (this.#phase === 'ready') void this.hydrateTerminalView()
    })
    this.#control = new ViewControl({
      client,
      lease: this.#lease,
      surface,
      exited,
      isWanted: () => options.isActive() && options.isAttended(),
      channel: () => this.#channel,
      changed: () => this.#publish(),
      dropped: (chars) => options.onInputDropped({ origin: 'held', cause: 'not-sent', chars }),
    })
    this.#subscriptions = [
      client.events.onTerminalOutputV2((frame) => this.#sequencer?.receive(frame)),
      client.events.onTerminalGeometryChanged((event) => this.#control.onGeometryChanged(event)),
      client.onTerminalOutputWithheld((withheldId) => {
        // While the view attaches, the answer comes after this news and brings the withheld output.
        if (withheldId === terminalId && !this.#isCatchingUp) this.#fetchMore()
      }),
      client.onTerminalConnectionState((state) => {
        if (state === 'connected') void this.hydrateTerminalView()
        else this.#disconnected()
      }),
      this.#closeWithPage(),
    ]
  }

  get cursor(): TerminalViewCursor | undefined {
    return this.#sequencer?.cursor ?? this.#cursor
  }

  start(): void {
    const { connection } = this.#options.client
    // A connection that isn't there yet tells when it is, and the view is read then.
    if (!connection || connection.state() === 'connected') void this.hydrateTerminalView()
  }

  /** Tries again after the first attach has failed. */
  retry(): void {
    this.#failure = undefined
    void this.hydrateTerminalView()
  }

  /** `typed` is false for the widget's own answers to the program. */
  writeInput(text: string, typed: boolean): void {
    if (this.#options.exited()) return
    if (typed && this.#lease.isOver) void this.hydrateTerminalView()
    if (typed) this.#control.take()
    if (this.#channel) return this.#channel.writeInput(text, typed)
    if (!typed) return
    if (this.#earlyInput.length + text.length > maxEarlyUnits) {
      const { length } = this.#earlyInput
      this.#earlyInput = ''
      return this.#options.onInputDropped({ origin: 'held', cause: 'overflow', chars: length + text.length })
    }
    this.#earlyInput += text
  }

  /** Call it when the view's size has changed. */
  resized(): void {
    this.#control.fit()
  }

  /** Call it when the person comes to the view, leaves it or asks for control. */
  attentionChanged(isAsked = false): void {
    this.#control.take(isAsked)
  }

  /** Call it when the view comes into sight. While it was hidden, no output was sent for it. */
  shown(): void {
    if (this.#lease.isOver) void this.hydrateTerminalView()
    else this.#fetchMore()
  }

  /** Ends the view; answers the position of its last output, for the widget's next view. */
  dispose(): TerminalViewCursor | undefined {
    const { cursor } = this
    if (this.#isDisposed) return cursor
    this.#isDisposed = true
    for (const unsubscribe of this.#subscriptions) unsubscribe()
    for (const timer of [this.#attachTimer, this.#watchdog, this.#historyTimer]) clearTimeout(timer)
    this.#sequencer?.dispose()
    this.#control.dispose()
    this.#lease.dispose()
    logFailure('TerminalSessionView.leave', this.#leave())
    return cursor
  }

  async hydrateTerminalView(): Promise<void> {
    if (this.#isDisposed) return
    const { exited, onInputDropped, onFallback } = this.#options
    const attach = ++this.#attach
    const isCurrent = () => !this.#isDisposed && attach === this.#attach
    this.#endCatchUp()
    clearTimeout(this.#attachTimer)
    const isReconnect = this.#phase === 'reconnecting' || this.#wasReady
    if (this.#phase !== 'reconnecting') this.#phase = this.#wasReady ? 'reconnecting' : 'loading'
    this.#control.begin()
    this.#publish()
    const sequencer = this.#createViewSequencer(isCurrent)
    const wanted = this.#control.wantsControl
    const mode: ClaimMode | undefined = exited() ? undefined : wanted ? 'take' : 'if-vacant'
    const { request, measured } = this.#buildAttachRequest(mode)

    let attachment: TerminalAttachResult
    try {
      attachment = await this.#requestAttach('hydrate', request, isCurrent, ({ replay }) => {
        this.#control.noteSize(replay)
        const isOldNews = replay.reset && request.resumeToken === undefined
        this.#isTruncationNews = isTruncated(replay, request) && !isOldNews
        // Text that was typed before the screen was drawn anew was meant for the earlier screen.
        const continues = !replay.reset && replay.epoch === request.epoch
        if (isReconnect && !continues) {
          const chars = this.#channel?.discard() ?? 0
          if (chars > 0) onInputDropped({ origin: 'held', cause: 'stale', chars })
        }
        sequencer.accept(replay)
      })
    } catch (err) {
      if (isCurrent()) this.#attachFailed(err)
      return
    }
    if (!isCurrent()) return
    const { binding, replay, claim } = attachment
    if (!binding.capabilities.sequencedReplay || !binding.capabilities.viewLeases) return onFallback('host')
    this.#attachRetryMs = retryAttachMs.first

    if (!exited() && !binding.capabilities.orderedActions) {
      const answer = await this.#lease.awaitOrderedActions().catch((err: unknown) => {
        if (errorCodeOf(err) === 'process-replaced') this.#lease.drop()
        if (isCurrent()) this.#scheduleAttach()
        return undefined
      })
      if (!isCurrent() || !answer) return
      if (answer !== 'supported') return onFallback(answer)
    }
    this.#ready()
    const hasWaited = !binding.capabilities.orderedActions
    this.#control.settleViewRole({
      controlViewId: replay.controlViewId,
      claim: hasWaited ? undefined : claim,
      mode,
      measured,
      wanted,
    })
    this.#goOn()
  }

  /** Attaches again from the cursor. With `whole`, all stored lines are fetched, and replace what is shown. */
  async catchUpTerminalView({ whole = false } = {}): Promise<void> {
    const { binding } = this.#lease
    if (!binding || this.#isDisposed || this.#phase !== 'ready') return
    const catchUp = ++this.#catchUp
    const attach = this.#attach
    const isCurrent = () => !this.#isDisposed && catchUp === this.#catchUp && attach === this.#attach
    this.#isCatchingUp = true
    clearTimeout(this.#historyTimer)
    clearTimeout(this.#watchdog)
    this.#watchdog = setTimeout(() => void this.hydrateTerminalView(), catchUpWatchdogMs)
    const sequencer = this.#createViewSequencer(isCurrent)
    const { request } = this.#buildAttachRequest(undefined)
    if (whole) {
      delete request.acceptsTail
      delete request.epoch
      delete request.afterSeq
    }
    try {
      const { replay, binding: renewed } = await this.#requestAttach('catch-up', request, isCurrent, (attachment) => {
        if (attachment.binding.producerId !== binding.producerId) return
        this.#isTruncationNews = isTruncated(attachment.replay, request)
        sequencer.accept(attachment.replay)
      })
      if (!isCurrent()) return
      if (renewed.producerId !== binding.producerId) return void this.hydrateTerminalView()
      this.#isCatchingUp = false
      clearTimeout(this.#watchdog)
      if (whole) this.#isHistoryMissing = false
      if (this.#isHistoryMissing && !replay.tail) this.#awaitQuiet()
      this.#publish()
    } catch (err) {
      if (!isCurrent()) return
      pageLog('terminal', 'catchUp failed', { err, terminalId: this.#options.terminalId }, 'warn')
      clearTimeout(this.#watchdog)
      const code = errorCodeOf(err)
      if (code === 'congested') {
        this.#isCatchingUp = false
        this.#attachTimer = setTimeout(() => void this.catchUpTerminalView(), this.#nextRetryMs())
        return
      }
      if (code === 'lease-invalid') this.#lease.drop()
      this.#scheduleAttach()
    }
  }

  #buildAttachRequest(mode: ClaimMode | undefined): { request: TerminalAttachRequest; measured?: TerminalSize } {
    const { binding, viewId } = this.#lease
    const { cursor } = this
    const continues = binding ? cursor?.incarnation === binding.incarnation : cursor && cursor.incarnation === undefined
    const measured = mode && this.#options.surface.measure()
    const request: TerminalAttachRequest = {
      viewId,
      acceptsTail: true,
      ...(binding && { resumeToken: binding.lease }),
      ...(cursor && continues && { epoch: cursor.epoch, afterSeq: cursor.throughSeq }),
      ...(measured && { claim: { ...measured, ...(mode === 'if-vacant' && { ifVacant: true }) } }),
    }
    return { request, ...(measured && { measured }) }
  }

  /**
   * Requests the attach. The sequencer gets the replay before this function's answer is awaited, because output that
   * follows makes sense only after it.
   */
  async #requestAttach(
    reason: AttachReason,
    request: TerminalAttachRequest,
    isCurrent: () => boolean,
    accept: (attachment: TerminalAttachResult) => void,
  ): Promise<TerminalAttachResult> {
    const { client, terminalId, trace, isVisible } = this.#options
    const attached = (attachment: TerminalAttachResult) => {
      if (isCurrent()) {
        this.#lease.adopt(attachment.binding)
        accept(attachment)
      } else if (this.#lease.binding?.lease !== attachment.binding.lease) {
        logFailure('closing a late terminal view', client.terminal.closeView(attachment.binding))
      }
    }
    return traceTerminalAttach(trace, { request, reason, visible: isVisible() }, () =>
      client.attachTerminalView(terminalId, request, { attached }),
    )
  }

  #createViewSequencer(isCurrent: () => boolean): TerminalOutputSequencer {
    const { terminalId, surface, maxBufferedBytes = defaultMaxBufferedBytes, trace } = this.#options
    this.#cursor = this.cursor
    this.#sequencer?.dispose()
    this.#sequencer = new TerminalOutputSequencer(terminalId, maxBufferedBytes, {
      snapshot: (replay, text, parsed) => {
        surface.showSize(replay)
        const startedAt = performance.now()
        trace('replay-write', { reset: replay.reset, chars: text.length })
        surface.replay(text, () => {
          trace('parsed', { parseMs: Math.round(performance.now() - startedAt) })
          if (isCurrent()) this.#parsed(replay)
          parsed()
        })
      },
      live: (data, parsed) => {
        this.#lastOutputAt = performance.now()
        this.#options.onLiveOutput()
        surface.write(data, parsed)
      },
      failed: () => this.#fetchMore(),
    })
    return this.#sequencer
  }

  #parsed({ tail }: TerminalReplay) {
    if (!this.#isPainted) {
      this.#isPainted = true
      try {
        this.#options.onPainted()
      } catch (err) {
        pageLog('terminal', 'onPainted failed', { err }, 'warn')
      }
      this.#publish()
    }
    if (this.#isTruncationNews && this.#options.surface.hasRoomForHistory()) this.#options.onTruncated()
    this.#isTruncationNews = false
    if (!tail) return
    // The back end holds further output back until the widget has taken this one, which is now.
    this.#isHistoryMissing = true
    this.#fetchMore()
  }

  #fetchMore() {
    this.#isCatchUpDue = true
    this.#goOn()
  }

  #goOn() {
    if (!this.#isCatchUpDue || this.#phase !== 'ready') return
    this.#isCatchUpDue = false
    void this.catchUpTerminalView()
  }

  #ready() {
    const { client, terminalId, onInputDropped } = this.#options
    const binding = this.#lease.binding!
    this.#phase = 'ready'
    this.#wasReady = true
    this.#failure = undefined
    if (this.#channel) this.#channel.rebind(binding)
    else {
      const onStatusChange = (status: ChannelStatus) => {
        this.#inputStatus = status
        this.#publish()
      }
      this.#channel = createTerminalChannel(client, terminalId, { binding, onInputDropped, onStatusChange })
      this.#channel.suspend('passive')
      this.#channel.writeInput(this.#earlyInput)
      this.#earlyInput = ''
    }
  }

  #attachFailed(err: unknown) {
    const code = errorCodeOf(err)
    if (isMethodNotOffered(err)) {
      pageLog('terminal', 'attachView is not offered', { err }, 'warn')
      return this.#options.onFallback('host')
    }
    const hadBinding = this.#lease.binding !== undefined
    if (code === 'lease-invalid' || code === 'process-replaced') this.#lease.drop()
    if (hadBinding || code === 'lease-invalid' || code === 'congested') return this.#scheduleAttach()
    this.#failure = err
    this.#publish()
  }

  #scheduleAttach() {
    clearTimeout(this.#attachTimer)
    this.#attachTimer = setTimeout(() => void this.hydrateTerminalView(), this.#nextRetryMs())
  }

  #nextRetryMs(): number {
    const delayMs = this.#attachRetryMs
    this.#attachRetryMs = Math.min(delayMs * 2, retryAttachMs.most)
    return delayMs
  }

  #disconnected() {
    if (this.#isDisposed) return
    this.#attach++
    this.#endCatchUp()
    clearTimeout(this.#attachTimer)
    this.#control.begin()
    this.#channel?.suspend('offline')
    if (this.#wasReady) this.#phase = 'reconnecting'
    this.#publish()
  }

  #endCatchUp() {
    this.#catchUp++
    this.#isCatchingUp = false
    clearTimeout(this.#watchdog)
    clearTimeout(this.#historyTimer)
  }

  #awaitQuiet() {
    clearTimeout(this.#historyTimer)
    const restMs = quietMs - (performance.now() - this.#lastOutputAt)
    this.#historyTimer = setTimeout(
      () => {
        if (performance.now() - this.#lastOutputAt < quietMs) return this.#awaitQuiet()
        if (this.#options.surface.hasRoomForHistory()) void this.catchUpTerminalView({ whole: true })
        else this.#isHistoryMissing = false
      },
      Math.max(restMs, 50),
    )
  }

  /**
   * Ends the view with the page. Otherwise the next page would find its terminals controlled by this one until the
   * lease runs out.
   */
  #closeWithPage(): Unsubscribe {
    const close = ({ persisted }: PageTransitionEvent) => {
      const { binding } = this.#lease
      if (!binding || persisted) return
      logFailure('closing a terminal view with its page', this.#options.client.terminal.closeView(binding))
    }
    addEventListener('pagehide', close)
    return () => removeEventListener('pagehide', close)
  }

  async #leave() {
    const { binding } = this.#lease
    if (this.#earlyInput !== '') this.#options.onInputLeft(this.#earlyInput)
    // Without control of the terminal, this view can send nothing more.
    const sending = this.#control.role === 'control' ? this.#channel?.drain() : undefined
    await Promise.race([sending, new Promise((resolve) => setTimeout(resolve, maxLeaveMs))])
    this.#channel?.dispose()
    if (binding) await this.#options.client.terminal.closeView(binding)
  }

  #publish() {
    if (this.#isDisposed) return
    this.#options.onState({
      phase: this.#phase,
      role: this.#control.role,
      catchingUp: this.#isCatchingUp,
      painted: this.#isPainted,
      input: this.#inputStatus,
      failure: this.#failure,
    })
  }
}

/** Whether output is missing before the replay, although the view has seen earlier output of the same epoch. */
const isTruncated = ({ truncated, tail, epoch }: TerminalReplay, request: TerminalAttachRequest) =>
  truncated && !tail && (request.epoch ?? epoch) === epoch
