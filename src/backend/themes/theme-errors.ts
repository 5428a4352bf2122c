import { CodedError, type ErrorKind } from '#common/server/coded-error.ts'

const refusalKinds = {
  THEME_FILE_INVALID: 'invalid',
  THEME_FILE_EXISTS: 'conflict',
  THEME_FOLDER_FULL: 'conflict',
  THEME_FILE_NAME_NEEDED: 'invalid',
} as const satisfies Record<string, ErrorKind>

export type ThemeRefusalCode = keyof typeof refusalKinds

/**
 * Why a theme file was refused. The messages end without a full stop, because the tools add their advice behind one.
 */
export class ThemeFileRefusal extends CodedError {
  override name = 'ThemeFileRefusal'
  declare readonly code: ThemeRefusalCode

  constructor(code: ThemeRefusalCode, message: string) {
    super(code, message, { kind: refusalKinds[code] })
  }
}

export class InvalidThemeFileError extends ThemeFileRefusal {
  override name = 'InvalidThemeFileError'

  constructor(file: string, reason: string) {
    super('THEME_FILE_INVALID', `Invalid theme file ${file}: ${reason}`)
  }
}
