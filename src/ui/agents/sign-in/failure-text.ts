/*
 * Turns the end of a failed sign-in into text for the person, and takes such text apart again. The
 * hook's mapper joins the cause and the program's output with an empty line, and splitFailure cuts
 * at the first empty line, so the two must agree on that separator.
 */
import type { SignInFlowOutcome } from '#common/agents/sign-in.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

/** Errors of programs carry what these have printed below an empty line. */
export function splitFailure(message: string): { cause: string; output: string } {
  // For 'A', 'B' and 'C' with empty lines between them, the cause is 'A' and the output is 'B' and
  // 'C', still parted by an empty line. A line of mere blanks counts as empty.
  const [cause = '', ...rest] = message.split(/\n\s*\n/)
  return { cause: cause.trim(), output: rest.join('\n\n').trim() }
}

type FailedSignIn = Extract<SignInFlowOutcome, { success: false }>
type ProgramEnd = Pick<Extract<FailedSignIn, { reason: 'exited' }>, 'exitCode' | 'exitSignal' | 'output'>

/**
 * Every reason but 'exited' needs an entry here. That one is worded by describeExit, since it
 * depends on the exit code.
 */
const reasons = {
  'invalid-code': 'settings.agents.remoteCodeAuthInvalidCode',
  timeout: 'settings.agents.remoteCodeAuthTimeout',
  'cleanup-failed': 'settings.agents.remoteCodeAuthCleanupFailed',
  'signed-out': 'settings.agents.remoteCodeAuthSignedOut',
} as const

/**
 * Compares with null because 0 is an exit code too and must be named.
 */
const describeExit = (t: Translator, name: string, code: number | string | null) =>
  code === null
    ? t('settings.agents.remoteCodeAuthExited', { name })
    : t('settings.agents.remoteCodeAuthExitedCode', { name, code })

/** What is said of a sign-in whose code the person brings from the browser. */
export function useRemoteCodeAuthMessages(name: string) {
  const t = useTranslation()
  const mapFailureMessage = (
    reason: FailedSignIn['reason'],
    { exitCode = null, exitSignal = null, output = '' }: Partial<ProgramEnd> = {},
  ) => {
    if (reason !== 'exited') return t(reasons[reason], { name })
    // A signal stands in when there is no exit code. Dropping an empty output keeps the text from
    // ending in a bare separator.
    return [describeExit(t, name, exitCode ?? exitSignal), output].filter(Boolean).join('\n\n')
  }
  return {
    signedInMessage: t('settings.agents.remoteCodeAuthSignedIn', { name }),
    pasteFailedMessage: t('settings.agents.remoteCodeAuthPasteFailed'),
    mapFailureMessage,
  }
}
