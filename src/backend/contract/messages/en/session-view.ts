import type { MessageCatalog } from '../catalog.ts'

/** How a session stands, and what a person can do about it. */
export const sessionView = {
  // Cards of sessions that rest or can't go on
  'chat.promptInterrupted': 'You interrupted the agent here',
  'session.card.action.agentSettings': 'Agent settings',
  'session.card.action.archive': 'Archive',
  'session.card.action.delete': 'Delete session',
  'session.card.action.remakeFolder': 'Make folder again',
  'session.card.action.restart': 'Restart',
  'session.card.action.resume': 'Resume',
  'session.card.action.resumeAnyway': 'Resume anyway',
  'session.card.action.startNew': 'Start new session',
  'session.card.badge.cantStart': "Can't start",
  'session.card.badge.disconnected': 'Disconnected',
  'session.card.badge.folderMissing': 'Folder missing',
  'session.card.badge.folderRemoved': 'Folder removed',
  'session.card.badge.signInFailed': 'Sign-in failed',
  'session.card.badge.unableToResume': 'Unable to resume',
  'session.card.hint.agentRemoved':
    'This agent was removed from the settings. To go on with another one, choose “{action}” in the menu of the session.',
  'session.card.hint.checkCommand':
    'Check that its command and arguments start a program that speaks the Agent Client Protocol.',
  'session.card.hint.output': 'This is what it said:',
  'session.card.sentence.archivedFolderRemoved':
    'The folder was removed when the task was archived. Resuming makes a new one.',
  'session.card.sentence.archivedWorktreeRemoved':
    'The worktree was removed when the task was archived. Resuming makes a new one.',
  'session.card.sentence.authFailed': '{name} is not signed in. Sign in to go on.',
  'session.card.sentence.binaryMissing':
    "{name} can't be found on this computer. Install it, or correct its command, then restart this session.",
  'session.card.sentence.ended':
    'Orvane was unable to confirm that the agent has stopped. Check whether it still runs before you restart it.',
  'session.card.sentence.folderMissing':
    "This session's folder isn't there. Put it back and restart, or start a new session in another folder.",
  'session.card.sentence.incompatibleRuntime':
    "The installed version of {name} doesn't work with Orvane. Update it, then restart this session.",
  'session.card.sentence.processEnded': '{name} ended unexpectedly. Send a message or restart it to go on.',
  'session.card.sentence.startNewConversation':
    "This conversation can't be continued. Start a new session to go on from here.",
  'session.card.sentence.stoppedWithArchivedTask': 'The session was stopped when its task was archived.',
  'session.card.sentence.unresumableArchive': "{name} can't continue this conversation. You can archive it.",
  'session.card.sentence.unresumableDelete': "{name} can't continue this conversation. You can delete it.",
  'session.card.sentence.unresumableDiscard': "{name} can't continue the imported conversation. You can discard it.",
  'session.card.sentence.worktreeCleanedUp':
    'The worktree of this session was cleaned up. Resuming makes it again, on its branch.',
  'session.dormant.orbiterReconnectFailed':
    "Orvane was unable to reach this session's background process. Resume to pick up where it left off.",

  'chat.resume.archived.since': 'Archived {when}',
  'chat.resume.archived.sinceUnknown': 'Archived',
  'chat.resume.placeholder': 'Resume the session to write to its agent again.',
  'chat.resume.asleep': 'Asleep',
  'chat.resume.asleepIdle': 'Asleep for {duration}',
  'chat.resume.external.from': 'Last active {when}',
  'chat.resume.resumeOn': 'Resume on {account}',
  'chat.resume.stopped': 'Stopped {when}',
  'session.restart.confirmTitle': 'Restart the agent?',
  'session.restart.pending': 'Restarting…',
  'session.resume.pending': 'Resuming…',

  // The conversation and what stands around it
  'chat.announce.afterTurn': 'Your message will be sent after this turn',
  'chat.announce.steered': 'Your message went into the running turn',
  'chat.launchWait.gaveUpStart': 'Keep waiting, or stop {name} and check that it speaks the Agent Client Protocol.',
  'chat.startingAgent': 'Starting {name}…',
  'chat.stopTurn': 'Stop',
  'chat.subagent': 'Subagent',
  'chat.subagentPane.message': 'Write to this subagent',
  'chat.subagentPane.notDelivered': '{name} didn’t get your message. It had finished, or could not be reached.',
  'chat.subagentPane.open': 'Open the subagent',
  'chat.subagentPane.send': 'Send',
  'chat.subagentPane.stop': 'Stop',
  'chat.subagentPane.stopFailed': 'Unable to stop {name}',
  'chat.subagentPane.stopping': 'Stopping…',
  'chat.subagentPane.stopViaParent': 'Ask the agent to stop it',
  'chat.working': 'Working…',
  'session.authRecovered': 'Signed in again. You can go on.',
  'session.terminalMode.body': 'Its program isn’t running now.',
  'session.terminalMode.title': '{name} runs in a terminal',

  // A failed turn, and a usage limit
  'session.limitWait.unknown': 'Waiting for the usage limit',
  'session.limitWait.until': 'Waiting until {time}',
  'session.turnRetry.keep': 'Keep retrying',
  'session.turnRetry.retry': 'Retry',
  'session.turnRetry.retryNow': 'Retry now',
  'session.turnRetry.retryTip': 'Sends the turn that failed again',
  'session.turnRetry.stop': 'Stop retrying',
  'session.turnRetryWait.at': 'Retry at {time}',
  'session.turnRetryWait.now': 'Retrying',
  'session.turnRetryWait.tip': '{reason}. Attempt {attempt} of {max}.',

  // Conversations of agent programs outside of Orvane
  'agent.externalView.continue': 'Continue here',
  'agent.externalView.continueOn': 'Continue on {account}',
  'agent.externalView.continueTip': 'Stops the other program and goes on with the conversation in Orvane',
  'agent.externalView.continuedHere': 'The conversation continues here',
  'agent.externalView.fork': 'Fork',
  'agent.externalView.forkOn': 'Fork on {account}',
  'agent.externalView.forkTip': 'Goes on with a copy of the conversation, and leaves the other program alone',
  'agent.externalView.forked': 'A copy of the conversation continues in a new session',
  'agent.externalView.moveFailed': 'Unable to take over the conversation',
  'agent.externalView.quietRunning': 'The agent is running, and has been quiet for {minutes} min',
  'agent.externalView.readyHere': 'The conversation is ready here',
  'orv.empty.external.lead': 'Listening in',
  'orv.empty.external.line': 'This conversation runs in another program. What is said there shows up here.',

  // What organisations allow
  'session.permissionLevel.ask': 'Ask first',
  'session.permissionLevel.auto': 'Automatic',
  'session.permissionLevel.edit': 'Edit files',
  'session.permissionLevel.full': 'Full access',
  'session.permissionLevel.plan': 'Plan only',
  'settings.agents.mode.chatTitle': 'Chat',
  'settings.agents.mode.terminalTitle': 'Terminal',

  // Notifications of what an agent waits for
  'notification.answerInTerminal': 'Answer in the terminal',
  'notification.permission.title': 'Needs your permission',
  'notification.plan.title': 'Plan ready for review',
  'notification.program.hint.auth': 'Sign in in the terminal',
  'notification.program.hint.permission': 'Allow or deny it in the terminal',
  'notification.program.hint.waiting': 'Open the terminal to see what it needs',
  'notification.program.title.auth': 'Needs you to sign in',
  'notification.program.title.waiting': 'Waits for you',
  'notification.question.title': 'Has a question',
} as const satisfies MessageCatalog
