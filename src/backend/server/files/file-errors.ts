import { CodedError, type ErrorKind } from '#common/server/coded-error.ts'

const kinds: Record<string, ErrorKind> = {
  ENOENT: 'not-found',
  ENOTDIR: 'not-found',
  EACCES: 'forbidden',
  EPERM: 'forbidden',
  EEXIST: 'conflict',
}

/** A failure of the file system as pages get it: they tell a missing file from a locked one by the code. */
export function toFileError(err: unknown): CodedError {
  const { code = 'EIO', message } = err as NodeJS.ErrnoException
  return new CodedError(code, message, { kind: kinds[code], cause: err })
}

/** A file that is there, but of no use for what was asked. */
export const fileRefusal = (message: string) => new CodedError('file_refused', message, { kind: 'invalid' })
