import type { Terminal } from '@xterm/xterm'

/**
 * On a Mac, Option selects text where the program takes the mouse for itself, as Shift does elsewhere. The widget would
 * then select no columns with it anywhere, so it is told at each press which of both is meant.
 */
export function selectWithOption(terminal: Terminal): { dispose(): void } {
  const listening = new AbortController()
  const { signal } = listening
  const choose = () => {
    const isMouseTaken = terminal.modes.mouseTrackingMode !== 'none'
    terminal.options.macOptionClickForcesSelection = isMouseTaken
    // Each click would type arrow keys, with which a shell inside of tmux looks for earlier commands.
    terminal.options.altClickMovesCursor = !isMouseTaken
  }
  terminal.element?.addEventListener('mousedown', choose, { capture: true, signal })
  return { dispose: () => listening.abort() }
}
