/*
 * Texts for requests to providers that fail: no session, refused credentials, missing access, a
 * server in trouble, or no answer in time. With them stand the texts for saved credentials that
 * could not be read and were set aside, after which the providers have to be connected again.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * Two texts hold a Markdown link with {url} as its address, so they have to be shown where
 * Markdown is rendered, or the brackets appear as they are. The serviceFailed text is serverFailed
 * with a link to a status page, and needs {service} and {url} besides {name}.
 */
export const providerRequests = {
  'providerRequest.noSession': "Unable to get required authentication session for '{provider}'",
  'providerRequest.authenticationRequired': "'{provider}' authentication is required for this operation",
  'providerRequest.credentialsInvalid': "Your '{provider}' credentials are either invalid or expired",
  'providerRequest.credentialsLackAccess': "Your '{provider}' credentials do not have the required access",
  'providerRequest.serverFailed': '{name} failed to respond and might be experiencing issues.',
  'providerRequest.serviceFailed':
    '{name} failed to respond and might be experiencing issues. Please visit the [{service} status page]({url}) for more information.',
  'providerRequest.timedOut': '{name} request timed out',
  'providerRequest.collectionNotFound':
    "Your '{provider}' credentials were refused: the token is invalid or expired, or it is limited to a collection that couldn't be found. Use a token for all accessible organizations, or open a repository from the token's collection.",
  'providerRequest.commitLinksAppMissing':
    "Bitbucket needs its commit links app to find the pull requests of commits in '{owner}'. Open [a commit]({url}) and choose 'Pull requests' to install it.",
  'settings.providers.native.credentialsRecoveredMessage':
    'The saved credentials could not be read and were set aside. Connect your providers again.',
  'settings.providers.native.credentialsRecoveredOpen': 'Open integrations',
  'settings.providers.native.credentialsRecoveredTitle': 'Provider credentials were reset',
} as const satisfies MessageCatalog
