/** A passage of a plan, and what the person says to it. */
export interface PlanComment {
  quote: string
  body: string
}

/** How the agent is to go on. */
export interface PlanClosing {
  /** It waits for the person's word on this plan. */
  awaitsReview: boolean
}

const quoteBlock = (text: string) =>
  text
    .split(/\r\n?|\n/)
    .map((line) => `> ${line}`.trimEnd())
    .join('\n')

/** What the agent gets to read, so it is English. Null when the person has changed nothing. */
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
