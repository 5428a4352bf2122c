import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'

/** More prompts than anybody interrupts while a page is open. */
const maxMarks = 200

const marked = createPageValue<ReadonlySet<string>>(new Set())

/** The person has cut the agent off in its work on this prompt, to send another one. */
export const markInterruption = (promptRowId: string): void =>
  marked.set(new Set([...marked.read(), promptRowId].slice(-maxMarks)))

export const useIsInterrupted = (promptRowId: string): boolean => usePageValue(marked).has(promptRowId)
