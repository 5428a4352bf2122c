/*
 * Turns terminal events into changes of the cached list. A whole list replaces it, the other
 * events patch one terminal by its id, and a read that is still under way is cancelled where its
 * answer could undo what the event brought.
 */
import type { ListedTerminal } from '#common/terminal/calls.ts'
import { cancelRead } from '../cache/query-client.ts'
import { queryKeys } from '../cache/query-keys.ts'
import type { EventSlot } from '../events/event-bridge.ts'
import { recoveryOf } from '../events/lost-events.ts'

/** The events bring what changed, so the list is not read again. */
export default (({ queryClient, readAgain }) => {
  const queryKey = queryKeys.terminals()
  // With no list in the cache the change gives undefined, which `setQueryData` ignores, so an
  // event never creates a partial list.
  const patch = (terminalId: string, change: (terminal: ListedTerminal) => ListedTerminal) =>
    void queryClient.setQueryData<readonly ListedTerminal[]>(queryKey, (terminals) =>
      terminals?.map((terminal) => (terminal.id === terminalId ? change(terminal) : terminal)),
    )

  return {
    'terminals-changed'(terminals) {
      queryClient.setQueryData(queryKey, terminals)
      void cancelRead(queryClient, queryKey)
    },
    'terminal-state-changed'(record) {
      patch(record.id, (terminal) => ({ ...terminal, ...record }))
      // A list that is on its way may be older than this.
      if (queryClient.getQueryState(queryKey)?.fetchStatus !== 'fetching') return
      // The record covers a single terminal, so the cancelled read has to be made up for by a new
      // one, and only after the cancelling is done.
      void cancelRead(queryClient, queryKey).then(() => queryClient.invalidateQueries({ queryKey }))
    },
    'terminal-program-status-changed'({ terminalId, summary, version }) {
      patch(terminalId, (terminal) => ({ ...terminal, programStatus: summary, programStatusVersion: version }))
      readAgain(recoveryOf('terminal-program-status-changed'))
    },
    'terminal-foreground-changed'({ terminalId, foreground, version }) {
      // The old foreground is taken out first, so an event without one leaves no such key behind.
      patch(terminalId, ({ foreground: _before, ...terminal }) => ({
        ...terminal,
        ...(foreground && { foreground }),
        foregroundVersion: version,
      }))
    },
  }
}) satisfies EventSlot
