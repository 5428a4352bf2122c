/*
 * Gives refusals about review items their own codes and kinds: `invalid` for bad input,
 * `not-found` for an unknown id, and `conflict` for a comment that was already sent.
 */
import { CodedError } from '#common/server/coded-error.ts'

export class ReviewItemInvalidError extends CodedError {
  override name = 'ReviewItemInvalidError'

  constructor(reason: string) {
    // The reason is the whole message, and tests match on its text.
    super('review_item_invalid', reason, { kind: 'invalid' })
  }
}

export class ReviewItemNotFoundError extends CodedError {
  override name = 'ReviewItemNotFoundError'

  constructor(itemId: string) {
    super('review_item_not_found', `No review item: ${itemId}`, { kind: 'not-found' })
  }
}

/** The comment can't be changed, because an agent has read it. */
export class ReviewItemReadOnlyError extends CodedError {
  override name = 'ReviewItemReadOnlyError'

  constructor(itemId: string) {
    super('review_item_read_only', `Review item ${itemId} was sent and can’t be changed any more`, { kind: 'conflict' })
  }
}
