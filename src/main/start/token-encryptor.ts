import type { TextCipher } from '#backend/server/lifecycle/runtime-options.ts'
import type { Secrets } from '#platform/services.ts'
import type { StartMarks } from './start-marks.ts'

export interface TokenEncryptor extends TextCipher {
  /** Whether the operating system's keyring guards the tokens; otherwise a private file does. */
  readonly isGuardedBySystem: boolean
}

/** Asks for the keyring before anything needs it: it may put a question to the person, and stay closed. */
export async function createTokenEncryptor({
  safeStorage,
  mark,
  flushMarks,
}: { safeStorage: Secrets; flushMarks?: () => Promise<void> } & Pick<StartMarks, 'mark'>): Promise<{
  tokenEncryptor: TokenEncryptor
}> {
  mark('safe storage check start')
  await flushMarks?.()
  const isGuardedBySystem = safeStorage.available()
  mark('safe storage checked')
  const tokenEncryptor: TokenEncryptor = {
    isGuardedBySystem,
    encrypt: (text) => safeStorage.encrypt(text),
    decrypt: (sealed) => safeStorage.decrypt(sealed),
    unlock: (options) => safeStorage.unlock(options),
  }
  return { tokenEncryptor }
}
