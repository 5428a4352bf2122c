import { createHash, randomBytes } from 'node:crypto'

/** Codes that each let one browser in. They are only in memory, and after a restart the server prints new ones. */
export interface SignInCodes {
  create(): string
  /** Uses up a code. False when it was not created here, or was used already. */
  use(code: string): boolean
}

export function createSignInCodes({ onUsed }: { onUsed: () => void }): SignInCodes {
  // Looked up by digest, so that the time it takes tells nothing of a code.
  const unused = new Set<string>()
  const digestOf = (code: string) => createHash('sha256').update(code).digest('base64')
  return {
    create() {
      const code = randomBytes(24).toString('base64url')
      unused.add(digestOf(code))
      return code
    },
    use(code) {
      const isValid = unused.delete(digestOf(code))
      if (isValid) onUsed()
      return isValid
    },
  }
}
