import { CodedError } from '#common/server/coded-error.ts'

export type TerminalViewErrorCode = 'no-connection' | 'process-replaced' | 'lease-invalid' | 'view-limit' | 'not-bound'

/** Tells a page by its code what to do: attach anew, show another process, or close a view. */
export class TerminalViewError extends CodedError {
  override name = 'TerminalViewError'
  declare readonly code: TerminalViewErrorCode

  constructor(code: TerminalViewErrorCode, message: string) {
    super(code, message)
  }
}

export const leaseInvalid = () => new TerminalViewError('lease-invalid', 'Terminal view lease is invalid or expired')
export const processReplaced = () => new TerminalViewError('process-replaced', 'Terminal process has been replaced')
