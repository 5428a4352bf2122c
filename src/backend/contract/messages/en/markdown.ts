/*
 * Texts around rendered Markdown: running the command of a code block, footnotes, links to
 * sections, and images from other hosts.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * Failing to run and failing to stop are told apart, since a command that could not be stopped may
 * still be running.
 */
export const markdown = {
  'markdown.codeBlock.run': 'Run in the session’s folder',
  'markdown.codeBlock.runFailed': 'Unable to run the command',
  'markdown.codeBlock.running': 'Running…',
  'markdown.codeBlock.stop': 'Stop the command',
  'markdown.codeBlock.stopFailed': 'Unable to stop the command',
  'markdown.codeBlock.stopped': 'Stopped',
  'markdown.footnoteBack': 'Back to mention {number}',
  'markdown.footnotes': 'Footnotes',
  'markdown.heading.copyLink': 'Copy link to this section',
  'markdown.image.show': 'Show image from {host}',
} as const satisfies MessageCatalog
