import type { Terminal } from '@xterm/xterm'

/**
 * Lets Mac users select text with Option where the program uses the mouse, as Shift does on other systems. The
 * library's setting for that would take Option's other use away, the selection of columns, so it is set anew at each
 * press.
 */
export function selectWithOption(terminal: Terminal): { dispose(): void } {
  const listening = new AbortController()
  const { signal } = listening
  const choose = () => {
    const isMouseTaken = terminal.modes.mouseTrackingMode !== 'none'
    terminal.options.macOptionClickForcesSelection = isMouseTaken
    // Without this, a click would type arrow keys, with which a shell inside of tmux looks for earlier commands.
    terminal.options.altClickMovesCursor = !isMouseTaken
  }
  terminal.element?.addEventListener('mousedown', choose, { capture: true, signal })
  return { dispose: () => listening.abort() }
}
