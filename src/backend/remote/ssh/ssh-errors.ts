import { errorMessage } from '#common/text/error-message.ts'
import { redactPassword } from '../command-errors.ts'
import type { AskpassHandle } from './askpass/askpass-handle.ts'
import type { DialConfig } from './dial-config.ts'

// Pages know the failures of a sign-in by the codes in these messages.

/** The host asks for something that only the person knows. */
export class SshAuthNeededError extends Error {
  override readonly name = 'SshAuthNeededError'

  constructor(reason = 'the host asks for a password or another answer') {
    super(`SSH_AUTH_NEEDED: ${reason}`)
  }
}

export class SshPasswordChangeError extends Error {
  override readonly name = 'SshPasswordChangeError'

  constructor() {
    super('SSH_PASSWORD_CHANGE: the host wants a new password; sign in to it in a terminal once and set one')
  }
}

/** The host asks for a one-time code, which would be needed again for each command. */
export class SshOneTimeCodeUnsupportedError extends Error {
  override readonly name = 'SshOneTimeCodeUnsupportedError'

  constructor() {
    super('SSH_OTP_UNSUPPORTED: the host asks for a one-time code, which can be used only once')
  }
}

/** The person dismissed a question, or nobody was there to answer. */
export class SshSignInEndedError extends Error {
  override readonly name = 'SshSignInEndedError'

  constructor(reason = 'the sign-in ended without an answer') {
    super(reason)
  }
}

/** The person was asked, and did not answer in time. */
export class SshPromptTimeoutError extends Error {
  override readonly name = 'SshPromptTimeoutError'

  constructor() {
    super('SSH_PROMPT_TIMEOUT: nobody answered the question of the host in time')
  }
}

export class SshBinaryMissingError extends Error {
  override readonly name = 'SshBinaryMissingError'
  readonly program: string

  constructor(
    program: string,
    message = `The program ${program} is missing. Install the OpenSSH client and try again.`,
  ) {
    super(message)
    this.program = program
  }
}

export const isSignInEnded = (failure: unknown): boolean =>
  failure instanceof SshSignInEndedError || /sign-in (?:has )?(?:ended|expired)/i.test(errorMessage(failure))

export const isAuthNeeded = (failure: unknown): boolean => failure instanceof SshAuthNeededError

/**
 * Whether the host refused all credentials. A local file that can't be read is "denied", too, but without the list of
 * methods that the server accepts.
 */
export const isAuthRefused = (failure: unknown): boolean =>
  /permission denied \(|permission denied, please try again|too many authentication failures/i.test(
    errorMessage(failure),
  )

/** Whether the message of a failure means that the person has to look at the host's key first. */
export const saysHostKeyRefused = (message: string): boolean => /\bhost key\b/i.test(message)

/** Explains a failed run of ssh to the person: what happened and what to do, where we know it. */
export function explainSshFailure(
  stderr: string,
  askpass: AskpassHandle | undefined,
  { name, sshHost, knownHostsPath }: Pick<DialConfig, 'name' | 'sshHost' | 'knownHostsPath'>,
  { signal }: { signal?: AbortSignal } = {},
): string {
  const text = redactPassword(stderr.trim(), askpass?.password)
  if (signal?.aborted) return text
  const reason = askpass?.prompts.abortReason()
  if (reason) return reason.message
  const host = name || sshHost
  if (/REMOTE HOST IDENTIFICATION HAS CHANGED/.test(text)) {
    const offered = /(SHA256:[\w+/=]+)/.exec(text)?.[1]
    return (
      `The host key of ${host} has changed${offered ? ` to ${offered}` : ''}. Somebody may be listening in, or the machine ` +
      'was set up anew. Ask who runs it; if the new key is right, confirm it in the settings of this host.'
    )
  }
  if (/Host key verification failed|No \w+ host key is known for/.test(text)) {
    return knownHostsPath
      ? `${host} showed a host key that was never confirmed. Check its fingerprint in the settings of this host.`
      : `The host key of ${host} could not be verified. Connect to it in a terminal once, and check the key there.`
  }
  return text
}
