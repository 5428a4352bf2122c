import type { MessageCatalog } from '../catalog.ts'

/** What a window says about the `orvane:` links that it follows. */
export const deepLinks = {
  'deepLink.sharingNotSetUp': 'Sharing tasks is not set up in this Orvane.',
  'deepLink.failed': 'The link could not be opened',
  'deepLink.importFailed': 'The session could not be imported',
  'deepLink.notice.action.connectProvider': 'Connect {provider}',
  'deepLink.notice.action.openOnThisComputer': 'Open on this computer',
  'deepLink.notice.action.openTask': 'Open task',
  'deepLink.notice.action.startTask': 'Start a task',
  'deepLink.notice.notOnRemote.detail': 'It may be on this computer.',
  'deepLink.notice.notOnRemote.sentence': 'That is not on the machine of this window: it may be on this computer.',
  'deepLink.notice.notOnRemote.title': 'That is not on the machine of this window',
  'deepLink.notice.noteDeleted.sentence': 'This note was deleted.',
  'deepLink.notice.noteDeleted.title': 'This note was deleted',
  'deepLink.notice.noteNotFound.sentence': 'This note is not in this profile.',
  'deepLink.notice.noteNotFound.title': 'This note is not in this profile',
  'deepLink.notice.providerNotConnected.detail': 'Connect it so that the task can read its item.',
  'deepLink.notice.providerNotConnected.sentence':
    '{provider} is not connected: connect it so that the task can read its item.',
  'deepLink.notice.providerNotConnected.title': '{provider} is not connected',
  'deepLink.notice.repoAmbiguous.detail': 'Choose the one that the task works in.',
  'deepLink.notice.repoAmbiguous.sentence':
    'Several repositories match this link: choose the one that the task works in.',
  'deepLink.notice.repoAmbiguous.title': 'Several repositories match this link',
  'deepLink.notice.repoMissing.detail': 'Add it, or choose another place for the task.',
  'deepLink.notice.repoMissing.sentence':
    'The link’s repository is not here: add it, or choose another place for the task.',
  'deepLink.notice.repoMissing.title': 'The link’s repository is not here',
  'deepLink.notice.repoMissing.titleNamed': '{repo} is not here',
  'deepLink.notice.sessionAbsent.sentence': 'This link names no session.',
  'deepLink.notice.sessionAbsent.title': 'This link names no session',
  'deepLink.notice.sessionDetectionOff.detail': 'Turn that on, then open the link again.',
  'deepLink.notice.sessionDetectionOff.sentence':
    'Sessions started elsewhere are not picked up: turn that on, then open the link again.',
  'deepLink.notice.sessionDetectionOff.title': 'Sessions started elsewhere are not picked up',
  'deepLink.notice.sessionNotFound.sentence': 'This session was not found.',
  'deepLink.notice.sessionNotFound.title': 'This session was not found',
  'deepLink.notice.sessionOffHost.detail': 'Open the link on the machine where it runs.',
  'deepLink.notice.sessionOffHost.sentence':
    'This session is in no task yet: open the link on the machine where it runs.',
  'deepLink.notice.sessionOffHost.title': 'This session is in no task yet',
  'deepLink.notice.sessionQueued.detail': 'It opens when the import before it is done.',
  'deepLink.notice.sessionQueued.sentence':
    'This session waits for its import: it opens when the import before it is done.',
  'deepLink.notice.sessionQueued.title': 'This session waits for its import',
  'deepLink.notice.sessionTasksUnavailable.detail': 'Open the link again in a moment.',
  'deepLink.notice.sessionTasksUnavailable.sentence': 'Your tasks are not loaded yet: open the link again in a moment.',
  'deepLink.notice.sessionTasksUnavailable.title': 'Your tasks are not loaded yet',
  'deepLink.notice.sessionUnbound.detail': 'Open the link again once it has started.',
  'deepLink.notice.sessionUnbound.sentence':
    'This session’s agent has not reported yet: open the link again once it has started.',
  'deepLink.notice.sessionUnbound.title': 'This session’s agent has not reported yet',
  'deepLink.notice.taskAbsent.sentence': 'This link names no task.',
  'deepLink.notice.taskAbsent.title': 'This link names no task',
  'deepLink.notice.taskAmbiguous.detail': 'Open the one you mean from the dashboard.',
  'deepLink.notice.taskAmbiguous.sentence': '{count} tasks match this link: open the one you mean from the dashboard.',
  'deepLink.notice.taskAmbiguous.title': '{count} tasks match this link',
  'deepLink.notice.taskExists.sentence': 'This item has a task already.',
  'deepLink.notice.taskExists.title': 'This item has a task already',
  'deepLink.notice.taskNotFound.detail': 'It may have been deleted, or be in another profile.',
  'deepLink.notice.taskNotFound.sentence':
    'This task was not found: it may have been deleted, or be in another profile.',
  'deepLink.notice.taskNotFound.title': 'This task was not found',
  'deepLink.notice.taskNotFound.titleForItem': 'This item has no task',
  'deepLink.notice.worktreeAmbiguous.detail': 'Start the session from the task, in the one you mean.',
  'deepLink.notice.worktreeAmbiguous.sentence':
    'This task has several worktrees: start the session from the task, in the one you mean.',
  'deepLink.notice.worktreeAmbiguous.title': 'This task has several worktrees',
  'deepLink.notice.worktreeMissing.detail': 'Give it a worktree, then open the link again.',
  'deepLink.notice.worktreeMissing.sentence':
    'This task has no place to work in: give it a worktree, then open the link again.',
  'deepLink.notice.worktreeMissing.title': 'This task has no place to work in',
  'deepLink.settingNotFound': 'This window has no such setting',
  'externalSessions.turnOnInSettings': 'Turn on in settings',
} as const satisfies MessageCatalog
