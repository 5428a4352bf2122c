/*
 * Runs `findWordsAfterStart` for each program in `writtenConversations` and expects one find for
 * both texts, with two minutes allowed for each program.
 */
import { expect, test } from 'vitest'
import { findWordsAfterStart } from '#test/kit/terminal-programs/search-story.ts'
import { writtenConversations } from '#test/kit/terminal-programs/written-conversations.ts'

test.each(Object.keys(writtenConversations))(
  'what was said to %s first, and while Orvane was closed, is found after the next start',
  async (adapterId) => expect(await findWordsAfterStart(adapterId, 3)).toEqual([1, 1]),
  120_000,
)
