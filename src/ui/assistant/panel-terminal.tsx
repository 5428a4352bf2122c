import { useEffect, useRef } from 'react'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { textOf } from '#common/json/read.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useStartTerminal, useTerminals } from '#ui/session/terminal/list/terminal-actions.ts'
import { TerminalSessionView } from '#ui/session/terminal/terminal-session-view.tsx'
import styles from './assistant.module.css'

const shownTerminal = createStoredValue('askOrvaneTerminal', (stored) => textOf(stored) ?? null)

/** One that was begun in another browser goes on, and no other place shows it. Sign-ins have terminals that don't persist. */
const isLooseShell = ({ agentSessionId, exited, kind, persistent, taskId }: ListedTerminal) =>
  taskId === null && kind === 'user' && persistent === true && !exited && agentSessionId === undefined

/** A terminal that belongs to no task. It is opened when it is first shown, and stays until it ends. */
export function PanelTerminal({ active, focusRequest }: { active: boolean; focusRequest: number }) {
  const t = useTranslation()
  const terminalId = usePageValue(shownTerminal)
  const { data: terminals } = useTerminals()
  const {
    mutate: startTerminal,
    isPending,
    isIdle,
  } = useStartTerminal((started) => shownTerminal.update(() => started))
  const terminal = terminals?.find(({ id }) => id === terminalId)
  const hasBegun = useRef(false)

  const open = () => startTerminal({ taskId: null })
  const isMissing = active && terminals !== undefined && !terminal
  useEffect(() => {
    if (!isMissing || hasBegun.current) return
    const running = terminals.find(isLooseShell)
    if (running) {
      shownTerminal.update(() => running.id)
      return
    }
    hasBegun.current = true
    open()
  })
  if (!terminal) {
    // Only the first one begins by itself: after one that went with the back end, the person begins the next.
    if (isIdle || isPending) return <LoadingStatus label={t('common.loading')} />
    return (
      <div className={styles.message}>
        <Button onClick={open}>{t('askOrvane.newTerminal')}</Button>
      </div>
    )
  }
  return (
    <>
      <TerminalSessionView
        terminalId={terminal.id}
        exited={terminal.exited}
        active={active}
        label={t('askOrvane.terminal')}
        cwd={terminal.worktreePath}
        repoId={undefined}
        // A panel that only comes back with its page was not asked for.
        autoFocus={focusRequest > 0}
        focusRequest={focusRequest}
      />
      {terminal.exited && (
        <div className={styles.message}>
          <Button loading={isPending} onClick={open}>
            {t('askOrvane.newTerminal')}
          </Button>
        </div>
      )}
    </>
  )
}
