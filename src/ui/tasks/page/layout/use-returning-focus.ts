import { use, useCallback, useLayoutEffect, useRef, type FocusEvent } from 'react'
import { expectWriterIn, isInTextField } from '#ui/components/primitives/layers/writing-place.ts'
import { KeptViewContext, whileShown } from '#ui/foundation/kept-view.ts'
import { holdEarlyWords, readEarlyWords } from '#ui/session/composer/early-words.ts'
import { markTerminalFocusIntent } from '#ui/session/terminal/parking/focus-intent.ts'
import { contentAttribute } from '#ui/session/workspace/strips/strip-keys.ts'
import { parseSelectionKey } from '#ui/work/tasks/selection.ts'
import { focusTab } from './focus-tab.ts'

/** The tab of each task in which the person wrote, other than to an agent. */
const writtenIn = new Map<string, string>()

/** Answers what to do when they leave again, which may be before the tab is there. */
function goOnIn(key: string): () => void {
  const stopExpecting = expectWriterIn(`[${contentAttribute}="${CSS.escape(key)}"]`)
  const selection = parseSelectionKey(key)
  if (selection?.kind !== 'terminal') {
    focusTab(key)
    return stopExpecting
  }
  const { terminalId } = selection
  markTerminalFocusIntent(terminalId)
  const stopHolding = holdEarlyWords(terminalId, readEarlyWords(terminalId))
  return () => {
    stopExpecting()
    stopHolding()
  }
}

/**
 * Leads whoever comes back to a task where they wrote when they left it: the next command for a shell must not go to an
 * agent as a prompt. Answers what has to hear where the focus goes on the page.
 */
export function useReturningFocus(taskId: string, visibleKeys: ReadonlySet<string>): (event: FocusEvent) => void {
  const visible = useRef(visibleKeys)
  useLayoutEffect(() => {
    visible.current = visibleKeys
  }, [visibleKeys])
  const view = use(KeptViewContext)
  // Before the composer, which is told later, would take the focus.
  useLayoutEffect(
    () =>
      whileShown(view, () => {
        const key = writtenIn.get(taskId)
        if (key !== undefined && visible.current.has(key)) return goOnIn(key)
      }),
    [taskId, view],
  )
  return useCallback(
    ({ target }) => {
      const key = target.closest(`[${contentAttribute}]`)?.getAttribute(contentAttribute)
      if (!key) return
      const isOfAgent = ['session', 'session-preview'].includes(parseSelectionKey(key)?.kind ?? '')
      if (isInTextField() && !isOfAgent) writtenIn.set(taskId, key)
      else writtenIn.delete(taskId)
    },
    [taskId],
  )
}
