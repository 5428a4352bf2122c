import { createEngineLeases } from './leases.ts'

/** Of this page. */
export const engineLeases = createEngineLeases({
  load: () => Promise.reject(new Error('This speech engine is not installed')),
  unload: () => {},
})
