import type { MessageCatalog } from '../catalog.ts'

/** Whether a page reaches the Orvane that it belongs to. */
export const connection = {
  'connection.lost':
    'The connection to Orvane is lost. Orvane connects again by itself; until then, what you see may be out of date.',
  'connection.lostHost':
    'The connection to {host} is lost. Orvane connects again by itself; until then, what you see may be out of date.',
  'connection.reload': 'Reload',
  'connection.refused.title': 'This address was used already',
  'connection.refused.detail':
    'It signs in one browser, once. Start Orvane again and open the new address that it prints.',
  'connection.revoked.title': 'This browser is not signed in',
  'connection.revoked.detail': 'Open the address that Orvane prints when it starts.',
  'connection.stale.title': 'Orvane has started again, and this page has to reload',
  'connection.stale.detail':
    'It waits for something that you have not saved, such as a half-written comment or an edited file.',
  'connection.stopped.title': 'Orvane has stopped on that machine',
  'connection.stopped.detail': 'This page comes back by itself as soon as Orvane runs again.',
  'connection.unpaired.title': 'This device is no longer paired',
  'connection.unpaired.detail': 'Load this page again to pair it.',
} as const satisfies MessageCatalog
