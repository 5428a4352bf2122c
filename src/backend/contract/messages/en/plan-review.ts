/*
 * Texts for answering the plan of an agent: comment on passages, edit the plan as Markdown, and
 * request changes. The agent may change its plan meanwhile, so there are also texts for going over
 * to the newer one.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * Edits and comments have different fates: the dropped text says that edits are lost and comments
 * stay. A comment still being written has to be saved before the changes are sent.
 */
export const planReview = {
  'planReview.comment.add': 'Comment',
  'planReview.comment.hint': 'Select a passage to comment on it.',
  'planReview.comment.label': 'Your comment',
  'planReview.comment.open': 'Save your comment, then send your changes.',
  'planReview.comment.remove': 'Remove comment',
  'planReview.comment.save': 'Save',
  'planReview.comments': 'Comments on the plan',
  'planReview.dropped': 'Your edits to the plan are dropped. Your comments stay.',
  'planReview.edit': 'Edit plan',
  'planReview.editor': 'Plan as Markdown',
  'planReview.newer': 'The agent has changed its plan since.',
  'planReview.newer.action': 'Show new plan',
  'planReview.newer.confirm': 'Show the new plan?',
  'planReview.preview': 'Show plan',
  'planReview.reset': 'Undo edits',
  'planReview.reset.confirm': 'Undo your edits?',
  'planReview.send': 'Request changes',
  'planReview.sendFailed': 'Unable to request the changes',
  'planReview.sent': 'Changes requested',
  'planReview.unavailable': 'The agent takes no prompts now. Your changes stay here.',
} as const satisfies MessageCatalog
