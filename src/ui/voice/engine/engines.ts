import { createEngineLeases } from './leases.ts'

const leases = createEngineLeases({
  load: () => Promise.reject(new Error('This speech engine is not installed')),
  unload: () => {},
})

export const { acquireEngineLease } = leases
