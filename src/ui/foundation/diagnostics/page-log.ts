export type PageLogLevel = 'debug' | 'info' | 'warn' | 'error'
export type PageLogFields = Record<string, unknown>

/** Whether somebody looks for a fault there: the page's storage names the scopes whose `debug` entries are written. */
export const isDebugging = (scope: string): boolean =>
  globalThis.localStorage?.getItem('orvane.debug')?.split(',').includes(scope) ?? false

/** Writes an entry to the page's console. A function of fields is called only when the entry is written. */
export function pageLog(
  scope: string,
  message: string,
  fields: PageLogFields | (() => PageLogFields) = {},
  level: PageLogLevel = 'info',
): void {
  if (level === 'debug' && !isDebugging(scope)) return
  console[level](`[${scope}] ${message}`, typeof fields === 'function' ? fields() : fields)
}

/** For work that nobody waits for: says under `label` when it failed. */
export function logFailure(label: string, work: Promise<unknown>): void {
  work.catch((err: unknown) => pageLog('page', `${label} failed`, { err }, 'warn'))
}
