/*
 * Texts of notifications: what a program or agent waits for, what became of an answer, and why a
 * device gets no more of them. A task and its status are joined around a colon, so a status has to
 * read well after one: “Fix login” and “Done” give “Fix login: Done”.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * The unpaired texts share one title and differ in the remedy: remote access is turned on again at
 * the computer, while a removed or long unused device is paired again. Keys beginning with
 * “notification.” also stand in pageNotices and sessionView, so look there too before adding or
 * renaming one.
 */
export const notification = {
  'notification.descriptionOnRepo': '{adapter} on {repo}',
  'notification.descriptionOnRepoBranch': '{adapter} on {repo}, {branch}',
  'notification.program.status.done': 'Done',
  'notification.program.status.error': 'Failed',
  'notification.program.status.permission': 'Needs your permission',
  'notification.program.status.question': 'Has a question',
  'notification.program.status.auth': 'Needs you to sign in',
  'notification.program.status.waiting': 'Waits for you',
  'notification.program.unnamed': 'A program',
  'notification.push.programIn': '{program} in {terminal}',
  'notification.push.unpaired.title': 'This device is no longer paired',
  'notification.push.unpaired.remoteAccessOff':
    'Remote access was turned off on your computer. Turn it on there to get notifications again.',
  'notification.push.unpaired.deviceRemoved':
    'This device was removed on your computer. Pair it again to get notifications.',
  'notification.push.unpaired.unused': 'Nobody has used it for some months. Pair it again to get notifications.',
  'notification.titleWithTask': '{task}: {status}',
  'notification.push.answer.approved': 'Allowed',
  'notification.push.answer.denied': 'Denied',
  'notification.push.answer.alreadyDecided': 'This was answered already',
  'notification.push.answer.failed': 'Your answer did not arrive. Open Orvane to answer.',
  'notification.push.withdrawn': 'This no longer needs you.',
  'notification.push.test.title': 'Notifications work',
  'notification.push.test.body': 'Orvane tells you here when an agent needs you.',
  'notification.approval.status': 'Needs your approval',
  'notification.approvalDestructive.status': 'Needs your approval for a destructive change',
  'notification.plan.unnamed': 'A plan is ready for review',
} as const satisfies MessageCatalog
