/** The identity service has refused a call. */
export class TunnelRegistrationError extends Error {
  override name = 'TunnelRegistrationError'
  readonly status: number
  readonly code: string | undefined

  constructor(message: string, status: number, code: string | undefined) {
    super(message)
    this.status = status
    this.code = code
  }
}

export class TunnelSessionLimitError extends Error {
  override name = 'TunnelSessionLimitError'
}

/** The session can't be used any more, so that trying it again won't help. */
export class TunnelFatalError extends Error {
  override name = 'TunnelFatalError'
}

export class TunnelNoCredentialError extends Error {
  override name = 'TunnelNoCredentialError'
  override message = 'Waiting for a Quillmere sign-in'
}

export class TunnelCredentialRejectedError extends Error {
  override name = 'TunnelCredentialRejectedError'
  override message = 'Quillmere no longer accepts this sign-in. Sign in again.'
}

export class TunnelSignInEndedError extends Error {
  override name = 'TunnelSignInEndedError'
  override message = 'The relay says that the Quillmere sign-in has ended. Sign in again.'
}

export class TunnelDialRefusedError extends Error {
  override name = 'TunnelDialRefusedError'
  readonly isAuthRefusal: boolean

  constructor(code: number | null, isAuthRefusal: boolean, errorOutput: string) {
    super(`ssh exited before the tunnel came up (code ${code})`, { cause: errorOutput })
    this.isAuthRefusal = isAuthRefusal
  }
}
