/*
 * Checks, with a real inbox service behind a test manager, that a session which started a helper
 * still hears of the helper's finished work after the helper's agent or the whole back end has
 * ended in mid-turn. The helper is prompted on behalf of its starter, breaks off, and is prompted
 * again. The starter's inbox items then show what it was told and whether that wakes it.
 */
import { expect, test } from 'vitest'
import { createInboxService, type InboxService } from '#backend/agents/sessions/inbox/inbox-service.ts'
import { createUnattendedQueue } from '#backend/agents/unattended/unattended-queue.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { noInbox } from '../testing/quiet-ports.ts'
import { openTestManager, scripted, type TestManager } from '../testing/test-manager.ts'

test.each([
  { end: 'its agent', told: ['failed!'], restarts: false, last: { do: 'die' } as const },
  { end: 'its back end', told: [], restarts: true, last: { do: 'hang' } as const },
])(
  'a helper that goes on after $end had ended wakes its starter once it has worked',
  async ({ told, restarts, last }) => {
    // Assigned only after the manager is open, since the service needs that manager's database and
    // events; the closure below looks it up at each call.
    let service: InboxService | undefined
    const first = openTestManager({
      options: { inbox: { ...noInbox, stateChanged: (...args) => service?.inbox.stateChanged(...args) } },
    })
    const openInbox = ({ db, context }: TestManager) => {
      const { events, logger } = context
      const unattended = createUnattendedQueue({ background: new AbortController().signal })
      service = createInboxService({ database: db, events, logger, started: Promise.resolve(), unattended })
    }
    openInbox(first)
    const place = { adapterId: scripted, worktreePath: first.folder }
    const { sessionId: starter } = await first.manager.startSession(place)
    const { sessionId: helper } = await first.manager.startSession({
      ...place,
      startedBySessionId: starter,
      startedAs: 'delegate',
    })
    const origin = { kind: 'session', sessionId: starter, via: 'session_send' } as const
    await first.manager.sendPrompt(helper, { text: promptOf({ do: 'say', text: 'Half.' }, last), origin })
    // A hanging agent leaves the helper in 'running', so the restart interrupts a turn that is
    // still going on.
    await first.settled(helper, restarts ? 'running' : 'errored')

    const next = restarts ? await first.restart() : first
    if (restarts) openInbox(next)
    await next.manager.sendPrompt(helper, { text: 'say done', origin })
    await next.settled(helper, 'unread')
    // An item with state 'failed' and wake 1 reads as 'failed!'; without the wake it is just
    // 'failed'.
    const items = () =>
      next.db.listInboxItems(starter).map(({ payload, wake }) => {
        const { state } = payload as { state: string }
        return wake === 1 ? `${state}!` : state
      })
    // Waits for one item more than the break had caused: two when the agent died, one after the
    // restart.
    await waitUntil(() => items().length > told.length, { what: 'the report' })
    expect(items()).toEqual([...told, 'idle!'])
  },
)
