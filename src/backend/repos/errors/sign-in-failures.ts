import { lockedKeyMark, unansweredSignInMark } from '#common/git/askpass.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { failureOutput } from '#backend/git/errors/failure-output.ts'
import { GitCommandError } from './git-command-error.ts'

export function recognizeCredentialPromptFailure(text: string): GitCommandError | undefined {
  const asked = /could not read (?:Username|Password)(?: for '([^']*)')?/.exec(text)
  if (!asked && !text.includes('terminal prompts disabled')) return undefined
  const host = asked?.[1] ? ` for ${asked[1]}` : ''
  return new GitCommandError(
    'AUTH_FAILURE',
    `Authentication required${host}: git has no saved credentials for this remote and Orvane cannot prompt for them. Sign in with a git credential helper (e.g. \`gh auth login\`, or the macOS keychain helper) or use an SSH url, then try again.`,
    { stderr: text },
  )
}

/** For a host that the person has connected: git only knows that it has no sign-in of its own. */
export const refusedTokenFailure = (stderr: string): GitCommandError =>
  new GitCommandError(
    'AUTH_FAILURE',
    'The token that this host is connected with was refused, or may not use this repository, and git has no sign-in of its own. Look at the connection in the settings under Integrations, then try again.',
    { stderr },
  )

const lockedKeyText =
  'Your SSH key has a passphrase, and Orvane cannot ask for it. Run the git command in a terminal, or add the key with `ssh-add` to an SSH agent that your login shell starts, then try again.'

export function recognizeUnansweredSignIn(error: unknown): GitCommandError | undefined {
  const stderr = failureOutput(error).stderr || errorMessage(error)
  if (!stderr.includes(unansweredSignInMark)) return undefined
  // The server asked for a password only because it saw no key.
  if (stderr.includes(lockedKeyMark)) return new GitCommandError('AUTH_FAILURE', lockedKeyText, { stderr })
  return new GitCommandError(
    'AUTH_FAILURE',
    'Unable to answer this sign-in: the server, or a jump server on the way to it, asked for a password or a one-time code Orvane has no answer for, so Orvane stopped the sign-in before an empty answer could count against the account. Automatic fetches that would ask it again pause for 30 minutes, longer each time it happens again, or until a fetch, pull or push with that remote, or a fetch of all remotes, succeeds. Set up key sign-in for that server, then try again.',
    { stderr },
  )
}

/** GitHub's words. Mostly they name the page that allows the sign-in; any other host could name any page. */
export function recognizeSingleSignOn(stderr: string): GitCommandError | undefined {
  const organization = /The \W(\S+)\W organization has enabled or enforced SAML SSO/.exec(stderr)?.[1]
  if (!organization) return undefined
  const page = /https:\/\/github\.com\/\S+\/sso\?\S+/.exec(stderr)?.[0]
  const way = page ? `Open ${page} to allow this sign-in` : "Authorize your token or SSH key in GitHub's settings"
  return new GitCommandError('AUTH_FAILURE', `${organization} requires single sign-on. ${way}, then try again.`, {
    stderr,
  })
}

/**
 * What git printed about its access to the remote. A push that ends with the refs that it could not push had access, unless the
 * connection broke: the lines before may be those of a hook, about some other host.
 */
export function readAccessOutput(stderr: string): string {
  const hadAccess =
    /^error: failed to push some refs to /m.test(stderr) && !/^fatal: the remote end hung up unexpectedly/m.test(stderr)
  return hadAccess ? (stderr.match(/^ ! \[remote rejected\] .*/gm) ?? []).join('\n') : stderr
}

const refusedCredentials =
  /Authentication failed for|Permission denied \((?:publickey|password|keyboard-interactive)|returned error: 401/
const hostKeyText =
  "This machine does not know the remote's host key yet, or the key has changed. Run `git fetch` in a terminal, or `git clone` for a new repository: it shows the key and asks you to confirm it. Then try again."
const refusedText = 'The remote refused the credentials. Check the saved password, token or SSH key, then try again.'

/** Credentials that were missing, unanswerable or refused, or a host that ssh does not trust with them. */
export function recognizeAuthFailure(stderr: string): GitCommandError | undefined {
  const output = readAccessOutput(stderr)
  const recognized = recognizeUnansweredSignIn({ stderr }) ?? recognizeCredentialPromptFailure(output)
  if (recognized) return recognized
  const failure = (message: string) => new GitCommandError('AUTH_FAILURE', message, { stderr })
  if (output.includes('Host key verification failed')) return failure(hostKeyText)
  if (!refusedCredentials.test(output)) return undefined
  return failure(output.includes(lockedKeyMark) ? lockedKeyText : refusedText)
}

const markedFailures = new WeakSet<object>()

/** Marks the failure of a fetch that asked for a password: doing it again unasked would ask again. */
export function markAsSignInFailure<Failure extends object>(failure: Failure): Failure {
  markedFailures.add(failure)
  return failure
}

export const isSignInFailure = (failure: unknown): boolean => markedFailures.has(failure as object)
