import type { MessageCatalog } from '../catalog.ts'

/** The budget of the maker's own models. */
export const aiQuota = {
  'aiQuota.toast.action': 'See credits',
  'aiQuota.toast.message': 'You get new ones on {reset}. Your agents work on as before.',
  'aiQuota.toast.messageNoDate': 'Your agents work on as before.',
  'aiQuota.toast.title': 'Your AI credits are used up',
} as const satisfies MessageCatalog
