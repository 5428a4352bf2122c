/*
 * Runs the search at a size of 80 megabytes for one program after the other, and expects 1 for
 * both results.
 */
import assert from 'node:assert/strict'
import { findWordsAfterStart } from '#test/kit/terminal-programs/search-story.ts'
import { writtenConversations } from '#test/kit/terminal-programs/written-conversations.ts'
import type { Soak } from './soak.ts'

const programs = Object.keys(writtenConversations)
const megabytes = 80

export default {
  what: 'searches for the first and the last words of long conversations, one program after the other',
  rounds: programs.length,
  async run(rounds, held) {
    // A round is a program here, so fewer rounds try only the first ones of the list.
    for (const adapterId of programs.slice(0, rounds)) {
      assert.deepEqual(await findWordsAfterStart(adapterId, megabytes), [1, 1])
      held()
    }
  },
} satisfies Soak
