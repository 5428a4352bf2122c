/** What our askpass programs write into git's error output when they stop a sign-in. */
export const unansweredSignInMark = 'orvane-askpass: sign-in stopped without an answer'

/** What our askpass programs write where they decline the passphrase of a key. The sign-in goes on without that key. */
export const lockedKeyMark = 'orvane-askpass: no answer for the passphrase of a key'

/**
 * The starts of questions that may simply be declined: git's own, and ssh's for a key's passphrase, a PIN or a host key.
 * To any other, ssh would send the server an empty answer, which counts as a failed sign-in.
 */
export const declinablePromptStarts = [
  'Username for ',
  "Password for '",
  'Enter passphrase',
  'Enter PIN',
  'Confirm user presence',
  'The authenticity of host',
] as const
