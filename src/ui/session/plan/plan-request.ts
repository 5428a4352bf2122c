/** A comment on a passage of a plan. */
export interface PlanComment {
  quote: string
  body: string
}

/** What the prompt asks the agent to do after it has read the changes. */
export interface PlanClosing {
  /** The agent waits for an answer to this plan. */
  awaitsReview: boolean
}

const quoteBlock = (text: string) =>
  text
    .split(/\r\n?|\n/)
    .map((line) => `> ${line}`.trimEnd())
    .join('\n')

/**
 * The prompt with the person's changes to a plan. It is in English, because the agent reads it. Null when nothing was
 * changed.
 */
export function formatPlanChangeRequest(
  presented: string,
  edited: string,
  comments: readonly PlanComment[],
  { awaitsReview }: PlanClosing,
): string | null {
  const isEdited = edited.trim() !== presented.trim()
  if (!isEdited && comments.length === 0) return null
  return [
    "I've reviewed the plan and am requesting these changes.",
    ...(isEdited ? ['', 'Use this edited plan as the new baseline:', '', edited.trim()] : []),
    ...comments.flatMap(({ quote, body }, index) => [
      '',
      `${index + 1}. On this passage:`,
      '',
      quoteBlock(quote),
      '',
      body,
    ]),
    '',
    awaitsReview
      ? 'Update the plan accordingly and present it again before you change anything.'
      : 'Update the plan accordingly and go on with it.',
  ].join('\n')
}
