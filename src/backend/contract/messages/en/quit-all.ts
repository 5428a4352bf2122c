/*
 * Texts of the question before all profiles are quit, with what happens to their windows and
 * sessions.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * The forms follow the number of profiles named, but in endingSessions the number of sessions: two
 * profiles with one session take “other” for the message and “one” there. An update has its own
 * detail, as the windows then open again afterwards.
 */
export const quitAll = {
  'quitAll.title': 'Quit all profiles?',
  'quitAll.message': { one: 'This also quits the profile {names}.', other: 'This also quits the profiles {names}.' },
  'quitAll.detail': {
    one: 'Its windows close. It opens again when you start it.',
    other: 'Their windows close. They open again when you start them.',
  },
  'quitAll.detailUpdate': {
    one: 'Its windows close for the update and open again afterwards.',
    other: 'Their windows close for the update and open again afterwards.',
  },
  'quitAll.endingSessions': { one: '{count} session will be ended.', other: '{count} sessions will be ended.' },
  'quitAll.thisProfile': 'In this profile:',
  'quitAll.confirm': 'Quit all',
  'quitAll.endConfirm': 'Quit all and end sessions',
} as const satisfies MessageCatalog
