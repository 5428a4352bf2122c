import type { MessageCatalog } from '../catalog.ts'

/** What a window notifies the person of. */
export const pageNotices = {
  'notification.limit.reachedWeekly': '{account} reached its weekly limit',
  'notification.limit.reachedFiveHour': '{account} reached its five-hour limit',
  'notification.limit.reachedUsage': '{account} reached its usage limit',
  'notification.limit.ask': 'Choose how the session goes on.',
  'notification.limit.askAt': 'Choose how the session goes on. The limit resets at {when}.',
  'notification.limit.noOtherAccount': '{agent} has no other account, so the session waits for the reset.',
  'notification.limit.noOtherAccountAt': '{agent} has no other account, so the session waits for the reset at {when}.',
  'notification.limit.waiting': 'The session goes on when the limit resets.',
  'notification.limit.waitingAt': 'The session goes on when the limit resets at {when}.',
  'notification.limit.moved': 'The session goes on with {account}.',
  'notification.limit.deferred': 'The session moves to {account} once its running work has ended.',
  'notification.limit.noRoom': 'No account has anything left. The session waits for a reset.',
  'notification.limit.noRoomAt': 'No account has anything left until the next reset at {when}.',
  'notification.limit.failed': 'The session could not move to {account}.',
  'notification.limit.failedAt': 'The session could not move to {account}. The limit resets at {when}.',
  'notification.turnRetry.status': 'Keeps failing',
  'notification.program.approveIn': 'Approve or deny it in {terminal}',
  'notification.program.answerIn': 'Answer in {terminal}',
  'notification.program.signInFrom': 'Sign in from {terminal}',
  'notification.program.checkIn': 'See what it needs in {terminal}',
  'notification.program.finishedIn': 'Finished in {terminal}',
  'notification.program.failedIn': 'Failed in {terminal}',
  'notification.intro.title': 'Orvane tells you when an agent needs you',
  'notification.intro.body': 'Until then you can work elsewhere.',
} as const satisfies MessageCatalog
