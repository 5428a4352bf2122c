import type { ListedTerminal } from '#common/terminal/calls.ts'
import { cancelRead } from '../cache/query-client.ts'
import { queryKeys } from '../cache/query-keys.ts'
import type { EventSlot } from '../events/event-bridge.ts'
import { recoveryOf } from '../events/lost-events.ts'

/** The events bring what changed, so the list is not read again. */
export default (({ queryClient, readAgain }) => {
  const queryKey = queryKeys.terminals()
  const patch = (terminalId: string, change: (terminal: ListedTerminal) => ListedTerminal) =>
    void queryClient.setQueryData<readonly ListedTerminal[]>(queryKey, (terminals) =>
      terminals?.map((terminal) => (terminal.id === terminalId ? change(terminal) : terminal)),
    )

  return {
    'terminals-changed'(terminals) {
      queryClient.setQueryData(queryKey, terminals)
      void cancelRead(queryClient, queryKey)
    },
    'terminal-program-status-changed'({ terminalId, summary }) {
      patch(terminalId, (terminal) => ({ ...terminal, programStatus: summary }))
      readAgain(recoveryOf('terminal-program-status-changed'))
    },
    'terminal-foreground-changed'({ terminalId, foreground }) {
      patch(terminalId, ({ foreground: _before, ...terminal }) => ({ ...terminal, ...(foreground && { foreground }) }))
    },
  }
}) satisfies EventSlot
