/** Such as ENOENT; undefined for what the system didn't report. */
export const codeOf = (err: unknown): string | undefined => (err as NodeJS.ErrnoException | null | undefined)?.code

export const isMissing = (err: unknown): boolean => codeOf(err) === 'ENOENT'

/** The answer of a read, or undefined for what isn't there. */
export async function unlessMissing<T>(read: Promise<T>): Promise<T | undefined> {
  try {
    return await read
  } catch (err) {
    if (isMissing(err)) return undefined
    throw err
  }
}
