/** A secret was sealed with a key that is gone, as after a reset keyring. A keyring that is only locked is another matter. */
export class LostKeyError extends Error {
  override readonly name = 'LostKeyError'

  constructor(cause: unknown) {
    super('What was stored here was sealed with another key. Enter it again.', { cause })
  }
}
