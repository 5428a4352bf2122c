import { createEngineLeases } from './leases.ts'
import { loadParakeetModel, loadQwenModel, parakeetWorker, qwenWorker } from './model-loads.ts'

/** The engine leases of this page. */
export const engineLeases = createEngineLeases({
  load: (engine) => (engine === 'parakeet' ? loadParakeetModel() : loadQwenModel(engine)),
  // A worker that ended gives all of its memory back.
  unload: (engine) => (engine === 'parakeet' ? parakeetWorker : qwenWorker).dispose(),
})
