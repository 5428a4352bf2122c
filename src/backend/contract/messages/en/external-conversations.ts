import type { MessageCatalog } from '../catalog.ts'

/** Conversations that were begun outside of Orvane, in a task. */
export const externalConversations = {
  'agent.externalView.confirmContinueHere.body':
    'The conversation goes on in Orvane. Go on with it here, and no longer in the other program.',
  'agent.externalView.confirmContinueHere.bodyActive':
    'The agent is at work in the other program. It is stopped there, and the conversation goes on in Orvane.',
  'agent.externalView.confirmContinueHere.confirm': 'Continue here',
  'agent.externalView.confirmContinueHere.title': 'Continue this conversation here?',
  'continueExternal.backToSession': 'Back to the new session',
  'continueExternal.empty': 'No conversation was found in these folders.',
  'continueExternal.emptySearch': 'No conversation fits.',
  'continueExternal.looking': 'Looking for conversations…',
  'continueExternal.noPreview': 'This conversation can’t be shown before it is continued.',
  'continueExternal.past': 'Can be continued',
  'continueExternal.running': 'Running now',
  'continueExternal.search': 'Search conversations',
  'continueExternal.untitled': 'Untitled conversation',
  'externalSessions.turnOn': 'Look for them',
  'session.createTask.action': 'Create a task from it',
  'taskDetail.rail.externalContinueInTask': 'Continue in this task',
  'taskDetail.rail.externalContinueUnavailable': 'The program has not saved this conversation yet',
  'taskDetail.rail.externalCopySessionId': 'Copy session ID',
  'taskDetail.rail.externalCopyWorkingDirectory': 'Copy working directory',
  'taskDetail.rail.externalFlightPending': 'Another conversation is being moved',
  'taskDetail.rail.externalOpenPreview': 'Open preview',
  'taskDetail.rail.sessionInOtherTask': 'The session belongs to the task “{task}”',
} as const satisfies MessageCatalog
