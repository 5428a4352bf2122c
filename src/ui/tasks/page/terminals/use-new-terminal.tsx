import { use, useEffect, useRef, useState, type ReactNode } from 'react'
import type { CommandRunRequest } from '#common/repositories/commands.ts'
import { isInTextField } from '#ui/components/primitives/layers/writing-place.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { KeptViewContext, whileShown } from '#ui/foundation/kept-view.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { holdEarlyWords, isWritingOn, newTerminalOf } from '#ui/session/composer/early-words.ts'
import { useStartRepoCommand, useStartTerminal } from '#ui/session/terminal/list/terminal-actions.ts'
import { useSessionPlaces } from '#ui/session/workspace/sources/session-places.ts'
import { TerminalPlaceMenu } from './terminal-place-menu.tsx'

export interface NewTerminal {
  /** Opens one where the task works. With several places it asks in which, beside the element. */
  request: (beside: HTMLElement | null) => void
  openIn: (worktreeId: string, repoId: string) => void
  /** Runs a command of a repository in a terminal of its own. */
  run: (request: CommandRunRequest) => void
  menu: ReactNode
}

export function useNewTerminal(
  taskId: string,
  activeWorktreeId: string | undefined,
  onStarted: (terminalId: string) => void,
): NewTerminal {
  const t = useTranslation()
  const { workdirs } = useSessionPlaces(taskId)
  const { start: run } = useStartRepoCommand(onStarted)
  const [anchor, setAnchor] = useState<DOMRect | null>(null)
  const places = workdirs.filter(({ gone }) => !gone)

  /** Until the new terminal has the focus, keys that are meant for it press the button again. */
  const isOpening = useRef(false)
  const endOpening = () => {
    isOpening.current = false
  }
  const { mutate: start } = useStartTerminal((terminalId) => {
    // Whoever writes elsewhere by now goes on there, and finds the terminal in the list.
    if (!isWritingOn() && isInTextField()) return endOpening()
    onStarted(terminalId)
    for (const event of ['focusin', 'pointerdown']) {
      document.addEventListener(event, endOpening, { once: true, capture: true })
    }
  })
  const view = use(KeptViewContext)
  const stopHolding = useRef(() => {})
  useEffect(() => whileShown(view, () => () => stopHolding.current()), [view])
  function openIn(worktreeId: string, repoId: string) {
    isOpening.current = true
    stopHolding.current = holdEarlyWords(newTerminalOf(taskId))
    start({ taskId, worktreeId, repoId }, { onError: endOpening })
  }
  return {
    openIn,
    run: (request) => void run({ ...request, taskId }),
    request(beside) {
      if (isOpening.current) return
      const [first] = places
      if (!first) toast.info({ title: t('taskDetail.rail.emptyTerminals') })
      else if (places.length === 1) openIn(first.worktreeId, first.repoId)
      else setAnchor((beside ?? document.body).getBoundingClientRect())
    },
    menu: anchor && (
      <TerminalPlaceMenu
        anchor={anchor}
        targets={places.map(({ name, sub = '', worktreeId, repoId, isFolder }) => ({
          worktreeId,
          repoId,
          isFolder,
          label: name,
          repoName: sub,
        }))}
        activeWorktreeId={activeWorktreeId}
        onSelect={openIn}
        onClose={() => setAnchor(null)}
      />
    ),
  }
}
