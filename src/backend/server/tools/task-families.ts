/*
 * Assembles the tool families that act on tasks, sessions, places, terminals and themes, by
 * handing each tool maker the backend services plus the ports it needs. The family, creation and
 * places ports are built once per call and shared by the task, session, place and terminal tools,
 * while the theme tools get just the user themes. The helpers below close over the services and
 * look up sessions, adapters and history when a tool calls them, so their answers follow the
 * current state.
 */
import { createFamilyPort } from '#backend/tools/family/family.ts'
import { createPlaceTools } from '#backend/tools/places/place-tools.ts'
import { createPlacesPort } from '#backend/tools/ports/places/places-port.ts'
import { buildSessionRowContext, liveSessionRow } from '#backend/tools/ports/sessions/session-rows.ts'
import { createTaskStagePort } from '#backend/tools/ports/stages/task-stage-port.ts'
import { createTerminalToolsPort } from '#backend/tools/ports/terminals/terminal-port.ts'
import type { ToolFamily } from '#backend/tools/server/tool.ts'
import { createSessionTools } from '#backend/tools/sessions/session-tools.ts'
import { createTaskTools } from '#backend/tools/tasks/task-tools.ts'
import { createTerminalTools } from '#backend/tools/terminals/terminal-tools.ts'
import { transcriptPages } from '#backend/tools/text/transcript-page.ts'
import { createThemeTools } from '#backend/tools/themes/theme-tools.ts'
import { createTranscriptReader } from '#backend/tools/transcript-reader/transcript-reader.ts'
import type { BackendServices } from '../services.ts'
import { buildTaskCreationPort } from './creation-port.ts'

/** Creates the tools for tasks, sessions, places, terminals and themes. */
export function createTaskFamilies(services: BackendServices): ToolFamily[] {
  const { db, launching, userThemes } = services
  const family = createFamilyPort(db)
  // The three ports come after the spread, so they win over a service of the same name.
  const ports = { ...services, family, creation: buildCreationPort(services), places: createPlacesPort(services) }
  return [
    createTaskTools({
      ...ports,
      stages: createTaskStagePort(services),
      listAgentIds: () => [...launching.getAdapterMap().keys()],
    }),
    createSessionTools({
      ...ports,
      transcripts: buildTranscriptReader(services),
      rowContextFor: (id) => rowContextFor(services, id),
    }),
    createPlaceTools(ports),
    createTerminalTools({ ...ports, terminals: createTerminalToolsPort(ports) }),
    createThemeTools(userThemes),
  ]
}

/**
 * The creation port gets a callback instead of a ready row, because a row depends on which session
 * asks: the context is rebuilt for the caller each time.
 */
export const buildCreationPort = (services: BackendServices) =>
  buildTaskCreationPort(services, (callerSessionId, session) =>
    liveSessionRow(session, rowContextFor(services, callerSessionId), 'full'),
  )

const rowContextFor = ({ db, launching }: BackendServices, callerSessionId: string) =>
  buildSessionRowContext(
    db,
    launching.getAdapterMap(),
    callerSessionId,
    createFamilyPort(db).resolve(callerSessionId),
    (agentId, accountId) => launching.capabilities.cached(agentId, accountId),
  )

/**
 * Stored rows are found in two steps: the history is searched around the row, and if that gives no
 * position, the result says why.
 */
const buildTranscriptReader = ({ db, agent, launching, search }: BackendServices) =>
  createTranscriptReader({
    pages: transcriptPages,
    search,
    getSessionHistory: (sessionId, since) => agent.getSessionHistory(sessionId, since),
    getSessionRecord: (sessionId) => agent.findSessionRecord(sessionId),
    getCallerSourceLink: (sessionId) => db.getSessionBranchPoint(sessionId),
    lookupSession(sessionId) {
      const [record, stored] = [agent.findSessionRecord(sessionId), db.getSessionMetadata(sessionId)]
      // A live record wins. Without one the stored row serves, its customLabel before its label;
      // with neither, adapterId is undefined and the lookup answers null.
      const { adapterId, label } = record ?? { ...stored, label: stored?.customLabel ?? stored?.label }
      if (!adapterId) return null
      return { adapterId, label, adapterName: launching.getAdapterMap().get(adapterId)?.name ?? adapterId }
    },
    async resolveStoredRow(sessionId, { logId, rowId }) {
      // The budget is a single byte because just the epoch and the anchor's sequence are used, not
      // the history's content.
      const { epoch, anchorSeq: seq } = await agent.getSessionHistoryAround(sessionId, {
        around: { logId, rowId },
        budgetBytes: 1,
      })
      if (epoch && seq) return { kind: 'placed', epoch, seq }
      if (logId !== null) return { kind: 'gone' }
      // Reached with a null logId only: a row that names a log but has no position is already
      // answered as gone.
      return { kind: agent.findSessionRecord(sessionId)?.process ? 'running-unnamed' : 'unnamed' }
    },
  })
