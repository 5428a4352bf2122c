import { CodedError } from '#common/server/coded-error.ts'

/** A composition that failed on its way. Every ref is where it was. */
export class ComposeError extends CodedError {
  override name = 'ComposeError'
  declare readonly code: 'NO_CHANGES' | 'OPERATION_FAILED' | 'SAFETY_CHECK_FAILED'

  constructor(code: ComposeError['code'], message: string, cause?: unknown) {
    super(code, message, { kind: 'conflict', cause })
  }
}

/** The state of the repository forbids the composition. The message says what to change. */
export class ComposePreconditionError extends CodedError {
  override name = 'ComposePreconditionError'

  constructor(message: string) {
    super('COMPOSE_PRECONDITION', message, { kind: 'conflict' })
  }
}

/** A step lacks what it is to work on, or got too much of it. */
export class ComposeInputError extends CodedError {
  override name = 'ComposeInputError'

  constructor(message: string) {
    super('COMPOSE_INPUT', message, { kind: 'invalid' })
  }
}

export class DiffTooLargeError extends CodedError {
  override name = 'DiffTooLargeError'
  readonly estimatedTokens: number
  readonly budgetTokens: number

  constructor(estimatedTokens: number, budgetTokens: number) {
    super(
      'DIFF_TOO_LARGE',
      `Diff too large to compose: an estimated ${estimatedTokens} input tokens exceeds the ${budgetTokens}-token budget even after reducing every hunk to metadata. Exclude generated files or commit in parts.`,
      { kind: 'invalid' },
    )
    this.estimatedTokens = estimatedTokens
    this.budgetTokens = budgetTokens
  }
}
