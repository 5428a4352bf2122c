import type { TerminalViewCursor } from '../protocol/output-sequencer.ts'
import type { TerminalWidget } from '../widget/create-widget.ts'
import type { CountedWebglRenderer } from '../widget/webgl-renderer.ts'
import { createTerminalParkPool, type ParkedTerminal, type TerminalParkPool } from './park-pool.ts'

export interface ParkedWidget extends ParkedTerminal<TerminalWidget> {
  webgl: CountedWebglRenderer | null
}

/** The parked widgets of this page. */
export const parkedTerminals = createTerminalParkPool<ParkedWidget>()

export interface AdoptedTerminal {
  widget: TerminalWidget
  adopted: boolean
  /** The last output that the adopted widget has shown. */
  cursor: TerminalViewCursor | undefined
  /**
   * Registers something to dispose of with the view, in reverse order. After the view has ended, it is disposed of at
   * once.
   */
  own(disposable: { dispose(): void }): void
  /**
   * Parks the widget for the terminal's next view. Without a cursor it is disposed of, because no view could continue
   * it.
   */
  release(takeCursor: () => TerminalViewCursor | undefined): void
}

/** Takes the terminal's widget from the pool, or creates one. */
export function adoptParkedTerminal({
  pool,
  terminalId,
  scope,
  exited,
  container,
  createWidget,
  createRenderer,
}: {
  pool: TerminalParkPool<ParkedWidget>
  terminalId: string
  scope: string
  exited: () => boolean
  container: HTMLElement
  createWidget: () => TerminalWidget
  createRenderer: (widget: TerminalWidget) => CountedWebglRenderer | null
}): AdoptedTerminal {
  const parked = pool.take(terminalId)
  const element = parked?.terminal.terminal.element
  const fits = element && parked.scope === scope && parked.exited === exited()
  if (parked && !fits) parked.terminal.dispose()
  const widget = fits ? parked.terminal : createWidget()
  if (fits) container.append(element)
  else widget.terminal.open(container)
  const kept = fits && !parked.webgl?.lost ? parked.webgl : null
  const webgl = kept ?? createRenderer(widget)

  const owned: { dispose(): void }[] = []
  let isReleased = false
  return {
    widget,
    adopted: fits === true,
    cursor: fits ? parked.cursor : undefined,
    own(disposable) {
      if (isReleased) disposable.dispose()
      else owned.push(disposable)
    },
    release(takeCursor) {
      if (isReleased) return
      isReleased = true
      const errors: unknown[] = []
      const attempt = <Result>(step: () => Result): Result | undefined => {
        try {
          return step()
        } catch (err) {
          errors.push(err)
          return undefined
        }
      }
      const cursor = attempt(takeCursor)
      for (const disposable of owned.toReversed()) attempt(() => disposable.dispose())
      const { element: shown } = widget.terminal
      if (cursor && shown && errors.length === 0) {
        // `epoch` names the process, so a widget that is shown again notices when another one runs.
        const { epoch, throughSeq } = cursor
        shown.remove()
        pool.park(terminalId, {
          terminal: widget,
          webgl: webgl?.lost ? null : webgl,
          cursor: { epoch, throughSeq },
          exited: exited(),
          scope,
        })
      } else widget.dispose()
      if (errors.length > 0) throw errors[0]
    },
  }
}
