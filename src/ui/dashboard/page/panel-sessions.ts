import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'

/** The session of each task that the person has chosen to see beside the list. */
const chosen = createPageValue<ReadonlyMap<string, string>>(new Map())

export const choosePanelSession = (taskId: string, sessionId: string): void =>
  chosen.set(new Map(chosen.read()).set(taskId, sessionId))

export const useChosenPanelSession = (taskId: string): string | undefined => usePageValue(chosen).get(taskId)
