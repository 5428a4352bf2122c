/*
 * Holds the wording and the error classes for commits that cannot be signed. One table, keyed by
 * operation, supplies sentence parts to the errors about a particular operation; a second, keyed
 * by reason, supplies the default text of a gpg failure. Each class hands a fixed code to
 * `GitCommandError`, so a handler can tell the cases apart without reading the message.
 */
import { GitCommandError } from './git-command-error.ts'

/**
 * The keys make up `SigningOperation`, so an entry added here widens that type. The messages below
 * read the parts unchecked, so each entry needs all three. Every `subject` but that of `commit`
 * ends in "with", which `describeUnsupportedSigning` relies on.
 */
const signingOperations = {
  commit: { subject: 'Signing commits', verbPast: 'The commit was not created', displayName: 'commit' },
  merge: { subject: 'Merging with', verbPast: 'The merge was not completed', displayName: 'merge' },
  rebase: { subject: 'Rebasing with', verbPast: 'The rebase was not completed', displayName: 'rebase' },
  pull: { subject: 'Pulling with', verbPast: 'The pull was not completed', displayName: 'pull' },
  continue: {
    subject: 'Continuing with',
    verbPast: 'The operation was not continued',
    displayName: 'paused operation',
  },
}

/** An operation that may create commits. */
export type SigningOperation = keyof typeof signingOperations

export class ServeModeSigningDisabledError extends GitCommandError {
  override name = 'ServeModeSigningDisabledError'
  readonly operation: SigningOperation

  constructor(operation: SigningOperation) {
    // The message takes `displayName` while `data` takes the key: `continue` reads "The paused
    // operation was not performed" but is passed on as `continue`.
    super(
      'SERVE_MODE_SIGNING_DISABLED',
      `GPG signing is disabled in Orvane's serve mode until the WebSocket transport is secured. The ${signingOperations[operation].displayName} was not performed. Commit from the desktop application instead, or turn off \`commit.gpgsign\` for the duration of this serve session.`,
      { data: { operation } },
    )
    this.operation = operation
  }
}

export class CallerIdMissingError extends GitCommandError {
  override name = 'CallerIdMissingError'

  constructor(operation: SigningOperation) {
    super(
      'SIGNING_CALLER_ID_MISSING',
      `The ${signingOperations[operation].displayName} must be signed, but the request names no window that could ask for the passphrase. Reload the window, then try again.`,
      { data: { operation } },
    )
  }
}

export class UnsupportedSigningFormatError extends GitCommandError {
  override name = 'UnsupportedSigningFormatError'

  constructor(format: string, operation: SigningOperation, cause: unknown) {
    super('SIGNING_FORMAT_UNSUPPORTED', describeUnsupportedSigning(format, operation), {
      data: { format, operation },
      cause,
    })
  }
}

/**
 * Any format other than exactly `ssh` is described as X.509, so a caller must have ruled out
 * OpenPGP before. For `ssh` and `commit` the text starts "Signing commits with SSH keys is not yet
 * supported"; for `x509` and `merge` it starts "Merging with X.509 / S/MIME signing is not yet
 * supported".
 */
export function describeUnsupportedSigning(format: string, operation: SigningOperation): string {
  const { subject, verbPast, displayName } = signingOperations[operation]
  const [keys, signing] = format === 'ssh' ? ['SSH keys', 'SSH signing'] : ['X.509 / S/MIME', 'X.509 signing']
  const what = operation === 'commit' ? `${subject} with ${keys}` : `${subject} ${keys} signing`
  return `${what} is not yet supported in Orvane. ${verbPast}. Disable ${signing} temporarily, or run the ${displayName} from the terminal until this is supported.`
}

/**
 * What is said of SSH signing, by the reason of git's failure. Git signs with SSH keys by itself, as long as it need
 * not ask for anything.
 */
export const sshSigningTexts: Partial<Record<string, string>> = {
  noKey:
    'Git found no SSH key to sign with. Set `user.signingkey` to the path of your public key with `git config`, then try again.',
  passphraseFailed:
    'The SSH key that signs your commits has a passphrase, and Orvane cannot ask for it. Add the key with `ssh-add` to an SSH agent that your login shell starts, then try again.',
}

const gpgTexts = {
  gpgNotFound: 'The gpg program was not found. Install it or correct `gpg.program`, then try again.',
  noKey: 'No usable signing key is configured. Set `user.signingkey`, then try again.',
  agentUnavailable: 'The gpg agent does not answer. Start it with `gpgconf --launch gpg-agent`, then try again.',
  gpgconfNotFound: 'The gpgconf program was not found. Install it beside gpg, then try again.',
  agentCacheDisabled: 'The gpg agent keeps no passphrases. Set its `default-cache-ttl` above 0, then try again.',
  badPassphrase: 'The passphrase of the signing key is wrong.',
  other: 'gpg could not sign.',
}

export type GpgErrorReason = keyof typeof gpgTexts

export class GpgError extends GitCommandError {
  override name = 'GpgError'
  readonly reason: GpgErrorReason

  /**
   * The default message is looked up by the reason before it, and also applies when `undefined` is
   * passed, so a cause can be given without a text of its own.
   */
  constructor(reason: GpgErrorReason, message = gpgTexts[reason], cause?: unknown) {
    super('GPG_FAILED', message, { data: { reason }, cause })
    this.reason = reason
  }
}

/**
 * Has a code apart from `GPG_FAILED`, so that a dismissed passphrase prompt can be told from a gpg
 * that failed.
 */
export class GpgCancelledError extends GitCommandError {
  override name = 'GpgCancelledError'

  constructor(message = 'Signing was cancelled, because no passphrase was given.') {
    super('GPG_CANCELLED', message)
  }
}
