import type { MessageCatalog } from '../catalog.ts'

export const updater = {
  'updater.agentRestartWarning': {
    one: '{count} running agent restarts with it.',
    other: '{count} running agents restart with it.',
  },
  'updater.relocate.title': 'Move Orvane to install the update',
  'updater.relocate.detail':
    "It lies in {folder}, where you can't change files. Move that folder to a place of your own, start Orvane from there and try again.",
  'updater.relocate.dismiss': 'OK',
  'updater.profilesRunning': {
    one: '{names} is still running, so the update waits. Quit it and try again.',
    other: '{names} are still running, so the update waits. Quit them and try again.',
  },
} as const satisfies MessageCatalog
