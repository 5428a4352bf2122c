import type { SessionState } from '#common/session/state.ts'
import type { StreamRoom } from './stream-room.ts'

/** An agent in a terminal, and the conversation that it is now known to hold. */
export interface TerminalConversationFacts {
  id: string
  adapterId: string
  conversationId: string
  worktreePath: string
  accountId: string | null
  state: SessionState
  newProcess: boolean
  /** The program was started anew with a conversation that was there before. */
  resumedByFreshLaunch: boolean
}

/** Lets the search find the conversation, and the session follow what its program writes of it. */
export function bindTerminalConversation(
  { feeds, live, logger, observeUpdate, search, terminals, touchedWorktrees }: StreamRoom,
  facts: TerminalConversationFacts,
): void {
  const { id: sessionId, adapterId, conversationId, worktreePath: cwd, accountId, state: phase, newProcess } = facts
  try {
    const conversation = { sessionId, adapterId, platformSessionId: conversationId, accountId }
    search.bindTerminalConversation(conversation, { newProcess })
  } catch (err) {
    logger.warn('transcript search hook failed', { sessionId, what: 'bind', err })
  }
  /**
   * Whether there may be something new to read: the agent may also have said something while the back end was closed.
   */
  let hasNews = true
  feeds.start({
    sessionId,
    adapterId,
    conversationId,
    cwd,
    accountId,
    phase,
    callbacks: {
      onObservation: (observation) => terminals.recordObservation(sessionId, observation),
      onTitle: (title) => terminals.recordTranscriptTitle(sessionId, title),
      onPromptCache: (reading) => terminals.recordPromptCache(sessionId, reading),
      onContinuation: (continuation) => terminals.noteTranscriptContinuation(sessionId, continuation),
      onPass(pass) {
        terminals.settleOpenPrompts(sessionId, pass)
        const state = live.terminal.get(sessionId)?.state ?? 'spawning'
        if (state === 'spawning') return
        // Some programs report the end of a turn before they have written its answer.
        if (hasNews && (state === 'idle' || state === 'unread')) search.terminalTurnLanded(sessionId)
        hasNews = false
      },
      onProcessEnded: () => search.terminalProcessEnded(sessionId),
      onLiveUpdate(update, at) {
        const session = live.terminal.get(sessionId)
        if (session) touchedWorktrees.observe(session, update)
        observeUpdate(sessionId, update, at)
        hasNews = true
      },
      onTouchedPaths(paths) {
        const session = live.terminal.get(sessionId)
        if (session) touchedWorktrees.observePaths(session, paths)
      },
    },
    continuationsBeforeAttach: facts.resumedByFreshLaunch ? 'history' : 'current',
  })
}
