import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { TerminalAttachRequest, TerminalOutputFrame, TerminalViewBinding } from '#common/terminal/views.ts'
import { PtySession } from '#backend/terminals/pty/pty-session.ts'
import type { PtySessionOptions } from '#backend/terminals/pty/pty-session.ts'
import { createScreenMirror } from '#backend/terminals/screens/screen-mirror.ts'
import { createShownTerminal } from '#backend/terminals/screens/testing/shown-terminal.ts'
import { createTerminalProtocolState } from '../protocol-state.ts'
import type { TerminalProtocolOptions } from '../protocol-state.ts'

/** A real terminal with views as pages have them, for tests. */
export async function openLiveTerminal(
  options: Partial<PtySessionOptions> & { command: string },
  protocol: Partial<TerminalProtocolOptions> = {},
) {
  const views = new Map<string, LiveView>()
  // These callbacks refer to `terminal`, which is declared only below, so none of them may run
  // before that declaration has been reached.
  const state = createTerminalProtocolState({
    getTerminal: (id) => (id === terminal.id ? terminal : undefined),
    screenMirror: createScreenMirror,
    setReadyControl: (_id, isReady) => void (terminal.viewAttached = isReady),
    onGeometryChanged: ({ cols, rows }) => views.forEach((view) => view.resize(cols, rows)),
    ...protocol,
  })
  const terminal: PtySession = new PtySession(
    { worktreePath: process.cwd(), worktreeId: '', repoId: '', taskId: null, ...options },
    {
      callbacks: {
        onProcessSpawned() {},
        onProcessTerminated() {},
        onKillStalled() {},
        onData(id, data) {
          // Output is recorded once for each piece, even while no view is open, and all views
          // share the one frame.
          const frame = state.recordOutput(id, data)
          for (const [connectionId, view] of views) {
            if (frame && state.wantsOutput(connectionId, id)) view.take(frame)
          }
        },
        onExit: () => {},
      },
      logger: createRecordingLogger().logger,
    },
  )
  // Registered before the start, so that the state already knows the terminal when its first
  // output arrives.
  state.registerTerminal(terminal)
  await terminal.start()

  return {
    terminal,
    state,
    /** Attaches a view over a connection of its own; the same name resumes the view. */
    attach(name: string, request: Partial<TerminalAttachRequest> = {}): LiveView {
      const known = views.get(name)
      const context = { connectionId: name, principal: 'someone' }
      const resume = known && { resumeToken: known.binding.lease, ...known.cursor }
      const { binding, replay } = state
        .openAttachView(terminal.id, { viewId: name, ...resume, ...request }, context)
        .serve()
      // After a reset the replay doesn't continue the old screen, so a fresh view of the replay's
      // size takes its place and counts its inputs from 0 again.
      const view = replay.reset || !known ? new LiveView(replay) : known
      view.binding = binding
      view.write(replay.restorePrefix + replay.data)
      view.cursor = { epoch: replay.epoch, afterSeq: replay.throughSeq }
      views.set(name, view)
      return view
    },
    type(view: LiveView, data: string) {
      const { terminalId, incarnation, producerId, lease } = view.binding
      // The number is used up whatever the receipt says; a view's first input has number 1.
      const seq = ++view.sent
      const action = { kind: 'input', data } as const
      const request = { terminalId, incarnation, producerId, lease, seq, digest: data, action }
      return state.applyAction(request, { principal: 'someone' })
    },
    close() {
      terminal.kill('SIGKILL', true)
      state.dispose()
    },
  }
}

export class LiveView {
  binding!: TerminalViewBinding
  cursor: { epoch?: string; afterSeq?: number } = {}
  sent = 0
  readonly #shown
  #written: Promise<unknown> = Promise.resolve()

  constructor(size: { cols: number; rows: number }) {
    this.#shown = createShownTerminal(size)
  }

  write(data: string): void {
    // Data is handed over at once, while `#written` settles only when this write and all earlier
    // work are done.
    this.#written = Promise.all([this.#written, this.#shown.write(data)])
  }

  take({ epoch, fromSeq, throughSeq, data }: TerminalOutputFrame): void {
    // Frames must follow without gap or repetition: after 7 only a frame from 8 is taken, and if
    // it reaches 10, the next must begin at 11.
    if (fromSeq !== this.cursor.afterSeq! + 1) throw new Error(`Output ${fromSeq} came after ${this.cursor.afterSeq}`)
    this.cursor = { epoch, afterSeq: throughSeq }
    this.write(data)
  }

  /** Resizes the view. Output from before belongs to the old size. */
  resize(cols: number, rows: number): void {
    this.#written = this.#written.then(() => this.#shown.terminal.resize(cols, rows))
  }

  async text(): Promise<string> {
    await this.#written
    return this.#shown.text().join('\n')
  }

  async state() {
    await this.#written
    return this.#shown.state()
  }
}
