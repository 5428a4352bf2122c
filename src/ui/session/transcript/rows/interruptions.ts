import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'

/** The most prompts that are remembered. */
const maxMarks = 200

const marked = createPageValue<ReadonlySet<string>>(new Set())

/** Remembers that the person has interrupted the agent's work on this prompt to send another one. */
export const markInterruption = (promptRowId: string): void =>
  marked.set(new Set([...marked.read(), promptRowId].slice(-maxMarks)))

export const useIsInterrupted = (promptRowId: string): boolean => usePageValue(marked).has(promptRowId)
