import { expect, test } from 'vitest'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { markTerminalFocusIntent } from './parking/focus-intent.ts'
import { TerminalSessionView } from './terminal-session-view.tsx'

test('a terminal that somebody has asked for takes their keys before its back end has answered', async () => {
  const unanswered = () => new Promise<never>(() => {})
  const subscribe = () => () => {}
  markTerminalFocusIntent('asked')
  await openTestWindow({
    pages: {
      dashboard: () => (
        <TerminalSessionView terminalId="asked" exited={false} active cwd={undefined} repoId={undefined} />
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
  await expect.poll(() => document.activeElement?.className).toContain('xterm-helper-textarea')
})
