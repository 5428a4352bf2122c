import type { MessageCatalog } from '../catalog.ts'

/** Saved instructions that are fired on tasks, issues and pull requests, and chats with Ask Orvane. */
export const itemActions = {
  'actions.builtIn.default-address-feedback': 'Address feedback',
  'actions.builtIn.default-implement': 'Implement',
  'actions.builtIn.default-plan': 'Plan',
  'actions.builtIn.default-review': 'Review',
  'actions.chosenAgent': 'The chosen agent',
  'actions.error.agentUnavailable': '{name} isn’t available. Choose another agent for this action.',
  'actions.error.clone': 'Unable to clone the repository',
  'actions.error.noPlace': 'Its place could not be prepared. Try again to see why.',
  'actions.guard.body':
    'The agent would find nothing of {items} in the task. Link what it needs first, or go on without.',
  'actions.guard.proceed': 'Go on without',
  'actions.guard.title': { one: 'This is not linked to the task', other: 'These are not linked to the task' },
  'askOrvane.startFailed': 'Unable to start the chat',
  'taskDetail.newSessionFromSource.unreadableMessage': 'Start a new chat, and tell the agent what it needs to know.',
  'taskDetail.newSessionFromSource.unreadableTitle': 'The earlier conversation could not be read',
} as const satisfies MessageCatalog
