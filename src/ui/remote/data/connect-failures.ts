import { isRecord, textOf } from '#common/json/read.ts'
import type { ConnectionType } from '#common/remote/connection-kinds.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { isWindowsPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'

export interface FailurePresentation {
  headline: string
  detail?: string
  /** What a program said, for whoever has to look into it. */
  diagnostic?: string
}

export interface FailedConnection {
  type: ConnectionType
  name: string
  wslDistro?: string | undefined
}

const networkFailures =
  /could not resolve hostname|connection refused|no route to host|network is unreachable|\b(?:connection|operation) timed out\b|kex_exchange_identification|port \d+: connect/i

const textOfFailure = (failure: unknown): string => textOf(isRecord(failure) ? failure.message : failure) ?? ''

/** The host can't be reached at all, whoever asks. */
export const isSshNetworkFailure = (failure: unknown): boolean => networkFailures.test(textOfFailure(failure))

/** In this order: a text may hold several. */
const promptFailures = [
  ['SSH_OTP_UNSUPPORTED', 'remote.sshPrompt.otpUnsupported'],
  ['SSH_PASSWORD_CHANGE', 'remote.sshPrompt.passwordExpired'],
  ['SSH_PROMPT_TIMEOUT', 'remote.sshPrompt.timedOut'],
  ['SSH_AUTH_NEEDED', 'remote.sshPrompt.authNeeded'],
] as const

/** Null unless a host's question is what kept the connection from coming about. */
export function sshPromptFailureMessage(text: string, name: string | undefined, t: Translator): string | null {
  const key = promptFailures.find(([code]) => text.includes(code))?.[1]
  return key ? t(key, { name: name || t('remote.sshPrompt.thisMachine') }) : null
}

export const isSshPromptFailure = (text: string): boolean => promptFailures.some(([code]) => text.includes(code))

/**
 * The person gave the connect up, or dismissed a question of the host. There is nothing to tell them. Only the first line
 * counts: behind it may stand the log of a server.
 */
export const isGivenUp = (failure: unknown): boolean =>
  /^aborted$|^.*(?:operation was aborted|operation cancelled|sign-in was cancelled|sign-in ended without an answer)/i.test(
    textOfFailure(failure),
  )

const isMissingDistribution = (text: string): boolean =>
  /no distribution with the supplied name|WSL_E_DISTRO_NOT_FOUND/i.test(text)

/** Windows has no program through which Orvane could answer the questions of SSH. */
export const canAnswerSsh = (): boolean => !isWindowsPlatform()

/** What to say of a connect that failed, and what to do about it where that is known. */
export function presentConnectFailure({ type, name }: FailedConnection, failure: unknown, t: Translator) {
  const message = textOfFailure(failure).trim()
  const headline = t('remote.connect.failed', { name: name || t('remote.sshPrompt.thisMachine') })
  const present = (shown: Omit<FailurePresentation, 'headline'> & { headline?: string }): FailurePresentation => ({
    headline,
    ...shown,
  })
  if (!message) return present({})
  const question = sshPromptFailureMessage(message, name, t)
  if (question) return present({ headline: question, diagnostic: message })
  if (type !== 'ssh') return present({ diagnostic: message })
  // Orvane says by itself what happened, and quotes ssh behind that.
  if (/^(?:The|Orvane|Nothing) /.test(message)) return present({ detail: message })
  if (isSshNetworkFailure(message)) return present({ detail: t('remote.connect.unreachable'), diagnostic: message })
  if (/permission denied \(|too many authentication failures/i.test(message))
    return present({
      detail: t(canAnswerSsh() ? 'remote.connect.refused' : 'remote.connect.refusedFromWindows'),
      diagnostic: message,
    })
  return present({ detail: message })
}

/**
 * Describes a failed connect by a title and the text below it. What ssh itself said stays out of both; of WSL there is
 * nothing else. Its distribution is called by its own name, which may differ from that of the connection.
 */
export function describeConnectFailure(connection: FailedConnection, failure: unknown, t: Translator) {
  const { headline, detail, diagnostic } = presentConnectFailure(connection, failure, t)
  const { type, name, wslDistro } = connection
  const isGone = type === 'wsl' && diagnostic !== undefined && isMissingDistribution(diagnostic)
  const raw = isGone ? t('remote.connect.wslMissing', { distro: wslDistro || name }) : diagnostic
  return { headline, detail: detail ?? (type === 'ssh' || isSshPromptFailure(raw ?? '') ? undefined : raw) }
}
