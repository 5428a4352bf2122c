import { eventNames } from '#contract/events.ts'
import type { RequestHandlers } from '#contract/requests/calls.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import type { Ipc } from '#platform/shell.ts'
import type { AppWindows } from '../windows/app-windows.ts'

export interface FirstAnswersOptions {
  root: Pick<BackendRoot, 'handlers' | 'events'>
  ipc: Pick<Ipc, 'writeAhead'>
  windows: Pick<AppWindows, 'onOpened'>
  afterStart: Promise<void>
}

interface AheadRead {
  read: () => Promise<void>
  forget: () => void
}

/** Which agents are installed is found out during each start, and stands in none of the lists. */
const tellingEvents = eventNames.filter((name) => name !== 'adapters-changed')

/**
 * Reads the long lists that a main window's page asks for first (`prefetchMainWindow` there) while its code is loading. An
 * answer is given once, and only if no event has told of a change since it was read.
 */
export function readFirstAnswers({ root, ipc, windows, afterStart }: FirstAnswersOptions): RequestHandlers {
  const { handlers, events } = root
  const { app, agent } = handlers
  const reads: AheadRead[] = []

  const ahead = <List extends readonly unknown[]>(ask: () => List | Promise<List>) => {
    let held: List | undefined
    let changes = 0
    let wasAsked = false
    reads.push({
      read: async () => {
        const before = changes
        const list = await ask()
        if (wasAsked || before !== changes) return
        ipc.writeAhead(list)
        held = list
      },
      forget: () => {
        changes++
        held = undefined
      },
    })
    return () => {
      const list = held
      wasAsked = true
      held = undefined
      return list ?? ask()
    }
  }

  const readAll = async () => {
    for (const { read } of reads) {
      // What the page asks for meanwhile comes first.
      await new Promise((resolve) => setImmediate(resolve))
      // Whoever asks for it hears why it can't be read.
      await read().catch(() => {})
    }
  }
  const forgetAll = () => reads.forEach(({ forget }) => forget())
  for (const name of tellingEvents) events.on(name, forgetAll)
  const stopOpened = windows.onOpened(({ window, kind, connection }) => {
    if (kind !== 'main' || connection.kind !== 'local') return
    stopOpened()
    // Until its document is there, the page itself waits for this process.
    const stopCommitted = window.page.on('committed', () => {
      stopCommitted()
      void readAll()
    })
  })
  void afterStart.then(() => {
    stopOpened()
    forgetAll()
    for (const name of tellingEvents) events.off(name, forgetAll)
  })

  return {
    ...handlers,
    app: { ...app, listTasks: ahead(app.listTasks), listTaskStages: ahead(app.listTaskStages) },
    agent: { ...agent, listSessions: ahead(agent.listSessions) },
  }
}
