/** A secret was sealed with a key that is gone, as after a reset keyring. A keyring that is only locked is another matter. */
export class LostKeyError extends Error {
  override readonly name = 'LostKeyError'

  constructor(cause: unknown) {
    super('What was stored here was sealed with another key. Enter it again.', { cause })
  }
}

/** The keyring that guards a secret is locked or can't be reached now, as over SSH. What it guards is still there. */
export class LockedKeyError extends Error {
  override readonly name = 'LockedKeyError'

  constructor() {
    super('The keyring that guards this secret cannot be opened. Unlock it, then try again.')
  }
}
