/*
 * Lists what can be imported and steers import runs. Sources come from imports; a run is started,
 * stopped, retried or dismissed through importRuns, the last three by its runId.
 */
import { z } from 'zod'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id } from './checked.ts'
import type { HandlerSet } from './handler-sets.ts'
import { requireValid, validateImportRunRequest } from './request-checks.ts'

const kind = z.enum(['workspace', 'automation'])

/** Requests for importing work from other agent tools. */
export const createImportHandlers = ({ imports, importRuns }: Pick<BackendServices, 'imports' | 'importRuns'>) =>
  ({
    listImportSources: () => imports.listSources(),
    listImportWorkspaces: checked([id], (sourceId) => imports.listWorkspaces(sourceId)),
    countImportable: checked([id], (sourceId) => imports.countImportable(sourceId)),
    startImportRun(request) {
      // Has to come before start, so that a refused request begins no run.
      requireValid(validateImportRunRequest(request))
      return importRuns.start(request)
    },
    getImportRun: () => importRuns.current(),
    stopImportRun: checked([id], (runId) => importRuns.stop(runId)),
    retryImportItem: checked([id, id, kind, id], (runId, sourceId, itemKind, key) => {
      // The retry is not awaited: the caller gets its answer at once, without the outcome.
      void importRuns.retry(runId, sourceId, itemKind, key)
    }),
    dismissImportRun: checked([id], (runId) => importRuns.dismiss(runId)),
  }) satisfies HandlerSet<'app'>
