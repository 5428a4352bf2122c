/** The code of a system error, such as ENOENT; undefined for any other error. */
export const codeOf = (err: unknown): string | undefined => (err as NodeJS.ErrnoException | null | undefined)?.code

export const isMissing = (err: unknown): boolean => codeOf(err) === 'ENOENT'

/** The result of a read, or undefined where the file doesn't exist. */
export async function unlessMissing<T>(read: Promise<T>): Promise<T | undefined> {
  try {
    return await read
  } catch (err) {
    if (isMissing(err)) return undefined
    throw err
  }
}
