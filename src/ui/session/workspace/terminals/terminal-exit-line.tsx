/*
 * Turns a terminal's exit fields into a short status text, marked as failed where the end wasn't a
 * clean one.
 */
import type { TerminalRecord } from '#common/terminal/records.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './terminals.module.css'

/**
 * The order matters: a stopped program may also carry a signal or code, and "stopped" wins.
 * Without either, the code reads -1.
 */
function exitText(t: Translator, { stopped, exitSignal, exitCode }: TerminalRecord): string {
  if (stopped) return t('terminal.exit.stopped')
  if (exitSignal !== null) return t('terminal.exit.signal', { signal: exitSignal })
  return t('terminal.exit.code', { code: exitCode ?? -1 })
}

/** Says how the terminal's program has ended. Draws nothing while it is running. */
export function TerminalExitLine({ terminal }: { terminal: TerminalRecord }) {
  const t = useTranslation()
  const { exited, stopped, exitCode } = terminal
  if (!exited) return null
  // Code 2 counts as failed, and so does a null code, as after a signal. A stop on request never
  // does.
  const hasFailed = !stopped && exitCode !== 0
  return (
    <span className={mergeClassNames(styles.status, hasFailed && styles.failed)} role="status">
      {exitText(t, terminal)}
    </span>
  )
}
