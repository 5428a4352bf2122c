import type { MessageCatalog } from '../catalog.ts'

export const markdown = {
  'markdown.footnoteBack': 'Back to mention {number}',
  'markdown.footnotes': 'Footnotes',
  'markdown.heading.copyLink': 'Copy link to this section',
  'markdown.image.show': 'Show image from {host}',
} as const satisfies MessageCatalog
