/** What our askpass programs write into git's error output when they stop a sign-in. */
export const unansweredSignInMark = 'orvane-askpass: sign-in stopped without an answer'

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
