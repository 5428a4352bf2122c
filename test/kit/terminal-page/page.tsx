import { WebglAddon } from '@xterm/addon-webgl'
import { Terminal } from '@xterm/xterm'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { createHttpTransport } from '#ui/foundation/client/http-transport.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import terminalEvents from '#ui/foundation/terminals/terminals.events.ts'
import { useTerminals } from '#ui/session/terminal/list/terminal-actions.ts'
import { parkedTerminals } from '#ui/session/terminal/parking/adopt.ts'
import { TerminalSessionView } from '#ui/session/terminal/terminal-session-view.tsx'
import type { TerminalViewHandle } from '#ui/session/terminal/terminal-view-props.ts'
import { countWebglContexts } from '#ui/session/terminal/widget/webgl-renderer.ts'
import { drawPage } from '../draw-page.tsx'

// Terminals of a real back end, as the address names them: `?token=…&terminal=ID`. With `plain` without their views, with
// `idle` while the person works elsewhere in the page.

const parameters = new URLSearchParams(location.search)
const transport = createHttpTransport({ token: parameters.get('token') ?? '' })
/** The client of a page whose back end is older than the views of terminals. */
const plainClient = { ...transport, attachTerminalView: undefined } as unknown as BackendClient
const client = parameters.has('plain') ? plainClient : transport
const views = new Map<string, TerminalViewHandle>()
const shownTerminals = createPageValue(parameters.getAll('terminal'))

function Page() {
  const shown = usePageValue(shownTerminals)
  const { data: terminals = [] } = useTerminals()
  return shown.map((terminalId) => (
    <div key={terminalId} style={{ height: `${100 / shown.length}vh`, display: 'flex' }}>
      <TerminalSessionView
        terminalId={terminalId}
        exited={terminals.find(({ id }) => id === terminalId)?.exited ?? false}
        active={!parameters.has('idle')}
        autoFocus
        cwd={undefined}
        repoId={undefined}
        handle={(handle) => {
          if (handle) views.set(terminalId, handle)
          return () => void views.delete(terminalId)
        }}
      />
    </div>
  ))
}

const terminalOf = (terminalId: string) => {
  const terminal = views.get(terminalId)?.terminal()
  if (!terminal) throw new Error(`No view shows ${terminalId}`)
  return terminal
}

export const terminalPage = {
  /** What the page keeps of terminals, shown and parked. */
  held: () => ({ parked: parkedTerminals.size, contexts: countWebglContexts() }),
  show: (terminalIds: string[]) => shownTerminals.set(terminalIds),
  type: (terminalId: string, text: string) => views.get(terminalId)?.type(text),
  /** Sends input without a proof that it arrives. */
  sendInput: (terminalId: string, text: string) => client.terminal.sendInput(terminalId, text),
  /** The time from a command to the last line that it prints, in milliseconds. */
  async timeOutput(terminalId: string, command: string, lastLine: string): Promise<number> {
    const terminal = terminalOf(terminalId)
    const started = performance.now()
    terminal.input(command, true)
    const { promise, resolve } = Promise.withResolvers<void>()
    const parsed = terminal.onWriteParsed(() => {
      const { active } = terminal.buffer
      const lines = [0, 1, 2].map((above) =>
        active.getLine(active.baseY + active.cursorY - above)?.translateToString(true),
      )
      if (lines.includes(lastLine)) resolve()
    })
    await promise
    parsed.dispose()
    return performance.now() - started
  },
  /** The time that the same text takes again and again in a widget that does nothing else, in milliseconds. */
  async timeBareWidget(line: string, length: number): Promise<number> {
    const place = document.createElement('div')
    place.style.height = '100vh'
    document.body.prepend(place)
    const terminal = new Terminal({ cols: 120, rows: 28, scrollback: 5000, allowProposedApi: true })
    terminal.open(place)
    terminal.loadAddon(new WebglAddon())
    const chunk = line.repeat(Math.ceil(65_536 / line.length))
    const started = performance.now()
    await new Promise<void>((resolve) => {
      for (let written = 0; written < length; written += chunk.length) {
        terminal.write(chunk, written + chunk.length >= length ? resolve : undefined)
      }
    })
    const took = performance.now() - started
    terminal.dispose()
    place.remove()
    return took
  },
  size(terminalId: string) {
    const { cols, rows } = terminalOf(terminalId)
    return { cols, rows }
  },
  /** The first line in sight. */
  topLine(terminalId: string): string | undefined {
    const { active } = terminalOf(terminalId).buffer
    return active.getLine(active.viewportY)?.translateToString(true)
  },
  /**
   * All that the widget holds, if there is one yet, with lines that were wrapped in one piece; or only its last rows,
   * which costs a busy page next to nothing.
   */
  lines(terminalId: string, lastRows = Infinity): string[] {
    const terminal = views.get(terminalId)?.terminal()
    if (!terminal) return []
    const { active } = terminal.buffer
    const lines: string[] = []
    for (let row = Math.max(0, active.length - lastRows); row < active.length; row++) {
      const line = active.getLine(row)!
      const text = line.translateToString(true)
      if (line.isWrapped && lines.length > 0) lines[lines.length - 1] += text
      else lines.push(text)
    }
    return lines
  },
}
Object.assign(window, { terminalPage })

drawPage(client, [terminalEvents], <Page />)
