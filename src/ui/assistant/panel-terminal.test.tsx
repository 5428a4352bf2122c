/*
 * Opens the panel's terminal with nothing stored yet and two terminals already running, and
 * expects it to take over the fitting one instead of starting another.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { PanelTerminal } from './panel-terminal.tsx'

test('the terminal that another browser has begun is shown, and not a second one beside it', async () => {
  onTestFinished(() => localStorage.clear())
  const terminal = { taskId: null, kind: 'user', exited: false, worktreePath: '/home/ada' }
  const start = vi.fn<() => Promise<{ terminalId: string }>>(async () => ({ terminalId: 'second' }))
  await openTestWindow({
    pages: { dashboard: () => <PanelTerminal active focusRequest={0} /> },
    client: {
      terminal: {
        // The sign-in stands first and lacks `persistent`, so simply taking the first running
        // terminal would fail here.
        list: async () => [
          { ...terminal, id: 'sign-in' } as ListedTerminal,
          { ...terminal, id: 'first', persistent: true } as ListedTerminal,
        ],
        start,
      },
    },
  })
  // Stored values are JSON, hence the inner quotes. Once this is written the choice has been made,
  // so the check of `start` below doesn't come too early.
  await expect.poll(() => localStorage.getItem('orvane.askOrvaneTerminal')).toBe('"first"')
  expect(start).not.toHaveBeenCalled()
})
