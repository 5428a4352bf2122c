import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { useTerminalRichInput } from '#ui/session/terminal/settings/terminal-rich-input-setting.ts'

/** The ids of sessions whose composer was opened although the person usually writes in the terminal. */
const opened = createPageValue<ReadonlySet<string>>(new Set())

export const isComposerOpened = (sessionId: string): boolean => opened.read().has(sessionId)

export function setComposerOpened(sessionId: string, isOpened: boolean): void {
  if (isComposerOpened(sessionId) === isOpened) return
  const next = new Set(opened.read())
  if (isOpened) next.add(sessionId)
  else next.delete(sessionId)
  opened.set(next)
}

/** Whether a composer stands below the session's terminal. */
export function useComposerShown(sessionId: string): boolean {
  const isUsual = useTerminalRichInput()
  return usePageValue(opened).has(sessionId) || isUsual
}
