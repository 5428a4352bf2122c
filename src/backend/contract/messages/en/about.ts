/*
 * Labels and a notice that tell about Orvane itself; the caller passes `{year}` for the notice.
 */
import type { MessageCatalog } from '../catalog.ts'

export const about = {
  'about.copied': 'Copied',
  'about.copy': 'Copy details',
  'about.docs': 'Documentation',
  'about.feedback': 'Send feedback',
  'about.releaseNotes': 'Release notes',
  'about.title': 'About Orvane',
  'about.notice': '© {year} the makers of Orvane',
} as const satisfies MessageCatalog
