/*
 * Tests the parsers of gpg's output with fixed texts, the guard with a real gpg in an empty home
 * folder, and the passphrase cache and prompt on their own. The guard test is skipped where gpg is
 * not installed.
 */
import { execFileSync } from 'node:child_process'
import { inspect } from 'node:util'
import { expect, test, vi } from 'vitest'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { skipWithout } from '#test/kit/system-programs.ts'
import { warmGpgGuard } from './gpg-guard.ts'
import { createGpgTools, parseCacheTtl, parseGpgVersion, parseKeyLabel } from './gpg-tools.ts'
import { createPassphraseCache } from './passphrase-cache.ts'
import { createPassphrasePrompt } from './passphrase-prompt.ts'

// Field 9 is the configured value and field 7 the default. An empty field 9 falls back to 600,
// while a configured 0 stays 0. The ssh option must not be mistaken for the other.
test.each([
  ['default-cache-ttl:24:0:expire:3:3:N:600::', 600],
  ['x:\ndefault-cache-ttl:24:0:expire:3:3:N:600::0', 0],
  ['default-cache-ttl-ssh:24:1:expire:3:3:N:1800::', 0],
])('%j gives a lifetime of %i', (options, seconds) => expect(parseCacheTtl(options)).toBe(seconds))

// Only the first line counts: the 2.9 of the library below must not make 2.0 pass. Without a
// number the platform decides.
test.each([
  ['gpg (GnuPG) 2.0.30\nlibgcrypt 2.9', 'linux', false],
  ['gpg (GnuPG) 2.4.5', 'linux', true],
  ['gpg', 'linux', false],
  ['gpg', 'win32', true],
] as const)('%j on %s is 2.1 or later: %s', (output, platform, expected) => {
  expect(parseGpgVersion(output, platform).isGpg21Plus).toBe(expected)
})

// The revoked first id is passed over. `\x3a` stands for a colon and is decoded only after the
// split, so it does not cut the name short.
test('a key is labelled by its first valid user id', () => {
  expect(parseKeyLabel('pub:u\nuid:r::::::::Old:\nuid:u::::::::Ada\\x3a work <a@b>:')).toBe('Ada: work <a@b>')
})

test('a key is told as missing also where gpg never ran', async ({ skip }) => {
  skipWithout('gpg', skip)
  using home = temporaryFolder()
  // Without `GNUPGHOME`, gpg makes its folder in the temporary home, away from the person's keys.
  const { GNUPGHOME: _, ...inherited } = process.env
  const env = { ...inherited, HOME: home.path }
  const context = {
    tools: createGpgTools({ getEnvironment: async () => env }),
    askPassphrase: async () => null,
    cache: createPassphraseCache(),
    logger: createRecordingLogger().logger,
  }
  try {
    await expect(warmGpgGuard(context, '/r', { signingKey: 'ada@example.com' })).rejects.toMatchObject({
      reason: 'noKey',
    })
  } finally {
    // The check of the agent may have started one, which would outlive the test. It is ended
    // before the folder is removed.
    execFileSync('gpgconf', ['--kill', 'gpg-agent'], { env })
  }
})

test('the cache shows neither keys nor passphrases', () => {
  const cache = createPassphraseCache()
  cache.set('KEY', 'secret')
  expect([String(cache), inspect(cache), JSON.stringify(cache)]).toEqual([
    '[PassphraseCache]',
    '[PassphraseCache size=1]',
    '{}',
  ])
})

test('a prompt is repeated for pages that missed it, withdrawn when nobody answers, and a late answer is ignored', async () => {
  vi.useFakeTimers()
  const events = new BackendEventEmitter()
  const withdrawn = vi.fn<(event: unknown) => void>()
  events.on('gpg-passphrase-cancelled', withdrawn)
  const prompt = createPassphrasePrompt(events)
  const answer = prompt.open('p', 'page', { repoPath: '/r', keyId: 'K', attempts: 1 })
  // Added after the prompt was opened, so whatever it hears is a repetition.
  const heardLate = vi.fn<(event: unknown) => void>()
  events.on('gpg-passphrase-requested', heardLate)
  // Runs the repetitions and the timeout at once, so that the answer below comes too late.
  vi.runAllTimers()
  vi.useRealTimers()
  prompt.resolve('p', 'late')
  await expect(answer).rejects.toThrow('GPG passphrase prompt timed out')
  expect(heardLate).toHaveBeenCalledWith({
    sessionId: 'p',
    originatorId: 'page',
    repoPath: '/r',
    keyId: 'K',
    attempts: 1,
  })
  expect(withdrawn).toHaveBeenCalledExactlyOnceWith({ sessionId: 'p', originatorId: 'page', reason: 'timeout' })
})
