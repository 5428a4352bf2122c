import type { ListAnswer } from '#common/providers/read-answers.ts'

/** Connections can change while a list is read, and its answer then counts no more. That seldom happens twice. */
export const mostTries = 3

/** Asks again while the answer is outdated before it comes: such a one has no rows, and would pass for an empty list. */
export async function readCurrent<Answer extends ListAnswer>(read: () => Promise<Answer>): Promise<Answer> {
  let answer = await read()
  for (let tries = 1; answer.stale && tries < mostTries; tries++) answer = await read()
  return answer
}
