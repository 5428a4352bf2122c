import type { BackendRoot } from '#backend/server/backend-root.ts'
import type { DesktopContext } from '../desktop-context.ts'
import { confirmQuit } from './ask-in-page.ts'
import { createCloseGuard } from './close-guard.ts'
import { guardWindowCloses } from './guarded-windows.ts'
import { createQuitting, type Quitting } from './quitting.ts'

/** The guards of the quit and of each window's close, on the real windows and back end. */
export function createDesktopQuitting(
  desktop: Pick<DesktopContext, 'shell' | 'root' | 'windows' | 'translate' | 'logger'>,
): Quitting {
  const { shell, root, windows, translate } = desktop
  const logger = desktop.logger.child('quit')
  const agentsOutliveUs = () => root.orbiterInstallation.survivalSupport.survivesBackend

  const guard = createCloseGuard({ isTearingDown: () => quitting.isTearingDown() })
  const quitting: Quitting = createQuitting({
    app: shell.app,
    count: async ({ endSessions }) => ({
      sessions: root.agent.countBusySessions(),
      terminals: await countEndingPrograms(root.terminal, endSessions || !agentsOutliveUs()),
      unsavedWindows: guard.countUnsaved(),
    }),
    ask: (texts) => confirmQuit(texts, windows.main(), { shell }),
    agentsOutliveUs,
    hasWindows: () => shell.windows().length > 0,
    reopenWindow: windows.reopenLastWindow,
    translate,
    logger,
  })
  const attachCloseGuard = guardWindowCloses({ shell, guard, isQuitting: quitting.isQuitting, translate, logger })
  windows.onOpened(({ window }) => attachCloseGuard(window))
  return quitting
}

/** Terminals whose program the quit would end. Agents in terminals count as sessions. */
async function countEndingPrograms(terminals: BackendRoot['terminal'], endsPersistent: boolean): Promise<number> {
  const ending = terminals
    .listTerminals()
    .filter(({ exited, agentSessionId }) => !exited && !agentSessionId)
    .filter(({ persistent, endsWithOrvane }) => endsPersistent || !persistent || endsWithOrvane)
  const probes = await Promise.allSettled(
    ending.map(async ({ id, kind }) => kind === 'command' || (await terminals.probeBusy(id)).busy),
  )
  return probes.filter((probe) => probe.status === 'fulfilled' && probe.value).length
}
