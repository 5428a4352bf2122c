/*
 * Shows what a starting terminal waits for: the progress of the task's launch if the view provides
 * a way to draw it, or else a spinner with a caption for the kind of start. Once the terminal has
 * been known, the launch's progress does not return.
 */
import { use, useState } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { usePendingLaunchInfo } from '#ui/work/launch/launch-facts.ts'
import { LaunchStagesContext } from './launch-stages.ts'
import type { TerminalPhase } from './start-phase.ts'
import styles from './start.module.css'

interface TerminalStartPanelProps {
  session: SessionRecord
  kind: TerminalPhase
  /** The page knows the session's terminal. */
  terminalKnown: boolean
  className?: string
}

/** Covers a terminal until its program has something to show. */
export function TerminalStartPanel({ session, kind, terminalKnown, className }: TerminalStartPanelProps) {
  const t = useTranslation()
  const drawLaunchStages = use(LaunchStagesContext)
  // A hook has to run on every render, so a session without a task passes an empty id. `isLaunch`
  // checks taskId itself and is false then.
  const launch = usePendingLaunchInfo(session.taskId ?? '')
  /** The task's launch has opened the terminal, so this panel no longer shows the launch's progress. */
  const [hadTerminal, setHadTerminal] = useState(terminalKnown)
  // Set while rendering, so React renders again with the new value before the page shows the
  // launch's progress over a terminal that is already known.
  if (terminalKnown && !hadTerminal) setHadTerminal(true)

  const isLaunch = kind === 'starting' && !hadTerminal && launch !== undefined && session.taskId !== undefined
  return (
    <div className={mergeClassNames(styles.panel, className)}>
      {drawLaunchStages && isLaunch ? (
        drawLaunchStages({ stage: 'opening', raised: true, sessionKind: 'terminal', session, launch })
      ) : (
        <p role="status" className={styles.caption}>
          <Spinner />
          {t(`chat.terminalMode.start.${kind}`, { name: session.adapterName })}
        </p>
      )}
    </div>
  )
}
