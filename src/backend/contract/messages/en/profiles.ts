/*
 * The name of the default profile, and the question asked before a profile is deleted at the wish
 * of another machine.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * The loss of folders and worktrees is a sentence of its own, so it can be shown or left out by
 * itself.
 */
export const profiles = {
  'profiles.defaultName': 'Default',
  'profiles.remoteDelete.message': 'Delete the profile {name}?',
  'profiles.remoteDelete.detail':
    'A page of another machine asks for this. The profile’s tasks, sessions and settings go with it, and its agents end.',
  'profiles.remoteDelete.folders': 'Its folders in your home folder go too, with the worktrees in them.',
  'profiles.remoteDelete.confirm': 'Delete profile',
} as const satisfies MessageCatalog
