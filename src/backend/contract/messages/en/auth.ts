/*
 * Texts for the time before the app opens: the check of the sign-in, its errors, the sign-in
 * itself and the hand-off to the browser.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * Each error under `auth.gate.error` asks for another step: `rejected` for a new sign-in,
 * `buildMismatch` for a reload or an update, and the plain `title` with `detail` for another try.
 * In `buildMismatchDetail`, `{server}` is the version that the server runs and `{app}` the one
 * that the page belongs to; swapped, they would mislead about which side is older. The hand-off
 * keys start with `onboarding.welcome`, so a search for `auth.` alone misses them.
 */
export const auth = {
  'auth.aiCredits.title': 'AI credits',
  'auth.gate.error.buildMismatch': 'This page and its server do not fit together',
  'auth.gate.error.buildMismatchDetail':
    'The server runs Orvane {server} and this page belongs to Orvane {app}. Load the page again, or update the older one.',
  'auth.gate.error.detail': 'Check your connection, then try again.',
  'auth.gate.error.rejectedDetail': 'Sign in again to go on. Your agents keep working meanwhile.',
  'auth.gate.error.rejectedTitle': 'Your sign-in is no longer valid',
  'auth.gate.error.retry': 'Try again',
  'auth.gate.error.title': 'Orvane could not check your sign-in',
  'auth.gate.loading': 'Starting Orvane',
  'auth.signIn.code': 'Code, if the page shows one',
  'auth.signIn.detail': 'Sign in to let agents work on your repositories.',
  'auth.signIn.failed': 'The sign-in did not work',
  'auth.signIn.login': 'Sign in',
  'auth.signIn.openAgain': 'Open the page again',
  'auth.signIn.register': 'Create an account',
  'auth.signIn.signOut': 'Sign out',
  'auth.signIn.signOutFailed': 'Unable to sign out',
  'auth.signIn.submitCode': 'Continue',
  'auth.signIn.title': 'Welcome to Orvane',
  'auth.signIn.tour': 'Take the tour',
  'auth.signIn.tourDetail': 'See what Orvane does',
  'onboarding.welcome.handOff.detail': 'Orvane opens once you have signed in there.',
  'onboarding.welcome.handOff.title': 'Go on in your browser',
} as const satisfies MessageCatalog
