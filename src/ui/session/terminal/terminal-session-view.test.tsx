/*
 * Opens a terminal view between two buttons in a test window, with a back end that leaves nearly
 * all calls pending, and follows the keyboard focus into the terminal and out again.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { markTerminalFocusIntent } from './parking/focus-intent.ts'
import { TerminalSessionView } from './terminal-session-view.tsx'

test('a terminal that somebody has asked for takes their keys before its back end has answered, and lets them go', async () => {
  // Never settles, so whatever the test sees happened without an answer.
  const unanswered = () => new Promise<never>(() => {})
  const subscribe = () => () => {}
  // The view below gets neither `autoFocus` nor `focusRequest`, so this mark, made for the same
  // id, is the request for the focus.
  markTerminalFocusIntent('asked')
  await openTestWindow({
    pages: {
      dashboard: () => (
        <>
          <button type="button">Before</button>
          <TerminalSessionView terminalId="asked" exited={false} active cwd={undefined} repoId={undefined} />
          <button type="button">After</button>
        </>
      ),
    },
    client: {
      terminal: {
        list: async () => [],
        renewView: unanswered,
        closeView: unanswered,
        claimGeometry: unanswered,
        applyAction: unanswered,
        reconcileAction: unanswered,
      },
      attachTerminalView: unanswered,
      sendTerminalAction: unanswered,
      onTerminalConnectionState: subscribe,
      onTerminalOutputWithheld: subscribe,
    },
  })
  const focused = () => document.activeElement
  // Polled, because the view's module is loaded on demand.
  await expect.poll(() => focused()?.className).toContain('xterm-helper-textarea')
  const terminal = focused() as HTMLElement
  await userEvent.keyboard('{Tab}')
  // Tab belongs to the program, so the focus stays.
  expect(focused()).toBe(terminal)
  for (const [keys, name] of [
    ['{F6}', 'After'],
    ['{Shift>}{F6}{/Shift}', 'Before'],
  ] as const) {
    // The previous round left the focus on a button.
    terminal.focus()
    await userEvent.keyboard(keys)
    expect(focused()?.textContent).toBe(name)
  }
})
