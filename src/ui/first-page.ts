import { pages } from './pages.ts'
import { logFailure } from './foundation/diagnostics/page-log.ts'
import { preloadCurrentRouteModule } from './foundation/routes/preload.ts'

/** Stands before most of the start's own code, which runs while the code of the first page loads. */
logFailure(
  'preloading the first page',
  preloadCurrentRouteModule(pages, location.hash.length > 2 ? location.hash : '#/dashboard'),
)
