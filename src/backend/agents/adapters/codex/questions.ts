/*
 * Reads the questions of two tools with different input shapes into one common shape, and renders
 * such a question as Markdown text.
 */
import { isText } from '#common/json/checks.ts'
import { recordOf, recordsOf, textOf } from '#common/json/read.ts'
import type { HookQuestion } from '../hooks/hook-event.ts'

export const blockingQuestionTool = 'request_user_input'
/** The tool that asks without waiting: the turn goes on while its question is open. */
export const asyncQuestionTool = 'request_user_input_async'

/** The questions that a tool call asks; none for any other tool. */
export function readQuestions(tool: string | undefined, input: unknown): HookQuestion[] {
  return recordsOf(recordOf(input)?.questions).flatMap((asked) => {
    const listed: unknown[] = Array.isArray(asked.options) ? asked.options : []
    const isAsync = tool === asyncQuestionTool
    // The asynchronous tool keeps its question in `title`, the blocking one in `question`. Any
    // other tool yields false here, and its entries are dropped below.
    const question = isAsync ? textOf(asked.title) : tool === blockingQuestionTool && textOf(asked.question)
    const header = !isAsync && textOf(asked.header)
    // Asynchronous options are bare labels, so they are wrapped first to pass the same check.
    // Options with an empty or non-text label are left out.
    const options = (isAsync ? listed.map((label) => ({ label, description: '' })) : recordsOf(listed)).flatMap(
      ({ label, description }) => (isText(label) && label ? { label, description: textOf(description) ?? '' } : []),
    )
    return question ? { question, ...(header && { header }), options, multiSelect: false } : []
  })
}

/**
 * An option `Yes` described as `Go on` becomes `- Yes — Go on`; without a description it is just
 * `- Yes`.
 */
export function renderQuestion({ header, question, options }: HookQuestion): string {
  const choices = options.map(({ label, description }) => (description ? `- ${label} — ${description}` : `- ${label}`))
  return [...(header ? [`**${header}**`] : []), question, ...choices].join('\n')
}
