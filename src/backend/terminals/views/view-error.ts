import { CodedError } from '#common/server/coded-error.ts'

export type TerminalViewErrorCode = 'no-connection' | 'process-replaced' | 'lease-invalid' | 'view-limit' | 'not-bound'

/** An error whose code tells a page what to do: attach again, show another process, or close a view. */
export class TerminalViewError extends CodedError {
  override name = 'TerminalViewError'
  declare readonly code: TerminalViewErrorCode

  constructor(code: TerminalViewErrorCode, message: string) {
    super(code, message)
  }
}

export const leaseInvalid = () => new TerminalViewError('lease-invalid', 'Terminal view lease is invalid or expired')
export const processReplaced = () => new TerminalViewError('process-replaced', 'Terminal process has been replaced')
