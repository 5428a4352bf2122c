import { describeValue } from '../diagnostics/error-chain.ts'
import { pageLog } from '../diagnostics/page-log.ts'
import { resourceSummarySince } from '../diagnostics/timings.ts'

export interface LoadableModule<Module> {
  label: string
  load: () => Promise<Module>
}

/** Loads a part of the page that only people who are signed in get to see, and writes down how long that took. */
export async function loadAuthenticatedModule<Module>(
  pageKind: string,
  part: 'route' | (string & {}),
  { label, load }: LoadableModule<Module>,
): Promise<Module> {
  const start = performance.now()
  const message = `renderer ${pageKind} authenticated ${part} module`
  const durationMs = () => Math.round(performance.now() - start)
  pageLog('startup', `${message} start`, { module: label })
  try {
    const loaded = await load()
    pageLog('startup', `${message} settled`, () => ({
      module: label,
      durationMs: durationMs(),
      ...(part === 'route' && resourceSummarySince(start)),
    }))
    return loaded
  } catch (err) {
    const fields = {
      module: label,
      durationMs: durationMs(),
      message: err instanceof Error ? err.message : describeValue(err),
    }
    pageLog('startup', `${message} failed`, fields, 'warn')
    throw err
  }
}
