import { CodedError, type ErrorKind } from '#common/server/coded-error.ts'

const kinds: Record<string, ErrorKind> = {
  ENOENT: 'not-found',
  ENOTDIR: 'not-found',
  EACCES: 'forbidden',
  EPERM: 'forbidden',
  EEXIST: 'conflict',
}

/** Makes a failure for pages, which can tell a missing file from a locked one by its code. */
export function toFileError(err: unknown): CodedError {
  if (err instanceof CodedError) return err
  const { code = 'EIO', message } = err as NodeJS.ErrnoException
  return new CodedError(code, message, { kind: kinds[code], cause: err })
}
