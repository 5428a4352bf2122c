import type { MessageCatalog } from '../catalog.ts'

/** Newer versions of the agents' programs. */
export const agentUpdate = {
  'agentUpdate.card.dismiss': 'Not now',
  'agentUpdate.card.failedMany': {
    one: '{count} agent could not be updated',
    other: '{count} agents could not be updated',
  },
  'agentUpdate.card.failedOne': '{name} could not be updated',
  'agentUpdate.card.label': 'Agent updates',
  'agentUpdate.card.retry': 'Try again',
  'agentUpdate.card.running': 'Running sessions keep the version that they started with.',
  'agentUpdate.card.settings': 'Agent settings',
  'agentUpdate.card.titleMany': {
    one: '{count} agent has a newer version',
    other: '{count} agents have newer versions',
  },
  'agentUpdate.card.titleOne': '{name} has a newer version',
  'agentUpdate.card.update': 'Update',
  'agentUpdate.card.updating': 'Updating agents…',
  'agentUpdate.chip.failedMany': '{names} could not be updated',
  'agentUpdate.chip.failedOne': '{name} could not be updated',
  'agentUpdate.chip.pending': 'Updates for {names}',
  'agentUpdate.chip.updating': 'Updating agents…',
  'agentUpdate.failed': 'Unable to update the agent',
  'agentUpdate.old.atWork': 'Those at work are left alone. Restart them when they are done.',
  'agentUpdate.old.restart': { one: 'Restart it', other: 'Restart {count}' },
  'agentUpdate.old.title': {
    one: 'One session still runs the old version of {name}',
    other: '{count} sessions still run the old version of {name}',
  },
} as const satisfies MessageCatalog
