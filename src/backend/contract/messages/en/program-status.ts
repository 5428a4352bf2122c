/*
 * Names for the state a program is in, from idle to failed.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * The plain blocked text says only that a person is needed; the three longer keys name permission,
 * a question or signing in.
 */
export const programStatus = {
  'programStatus.state.idle': 'Idle',
  'programStatus.state.working': 'Working',
  'programStatus.state.done': 'Done',
  'programStatus.state.error': 'Failed',
  'programStatus.state.blocked': 'Waits for you',
  'programStatus.state.blockedPermission': 'Needs permission',
  'programStatus.state.blockedQuestion': 'Has a question',
  'programStatus.state.blockedAuth': 'Needs you to sign in',
} as const satisfies MessageCatalog
