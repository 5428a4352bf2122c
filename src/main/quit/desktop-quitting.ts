/*
 * Wires the quit, the close guard and the unsaved pages to the shell, the back end and the
 * profiles. The quit counts work from all of these and asks through confirmQuit, while the guard
 * stops single windows from closing over unsaved work. Both depend on each other through callbacks
 * that are read late. Each opened window is attached to the guard, and changes in windows or work
 * recompute whether windows hold their close.
 */
import { listEndingTerminals, mayEndTerminals } from '#backend/server/host/ending-work.ts'
import { keepsAgents } from '#backend/server/lifecycle/keeps-agents.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { DesktopContext } from '../desktop-context.ts'
import { endLeftWork, findLeftWork } from '../profiles/left-work.ts'
import { confirmQuit } from './ask-in-page.ts'
import { createCloseGuard } from './close-guard.ts'
import { guardWindowCloses } from './guarded-windows.ts'
import { createQuitting, type Quitting } from './quitting.ts'
import { createUnsavedPages } from './unsaved-pages.ts'

/** The guards of the quit and of each window's close, on the real windows and back end. */
export function createDesktopQuitting(
  desktop: Pick<DesktopContext, 'shell' | 'root' | 'windows' | 'translate' | 'logger' | 'profiles'>,
): Pick<DesktopContext, 'quitting' | 'unsavedPages'> {
  const { shell, root, windows, translate, profiles } = desktop
  const logger = desktop.logger.child('quit')
  const agentsOutliveUs = () => root.orbiterInstallation.survivalSupport.survivesBackend

  // quitting is declared just below. The arrow function reads it when a close is decided, so the
  // guard must not be asked before both exist.
  const guard = createCloseGuard({ isTearingDown: () => quitting.isTearingDown() })
  const quitting: Quitting = createQuitting({
    app: shell.app,
    async count({ mode, endSessions }) {
      // The flag is true when agents end with this quit, either by request or because they can't
      // survive the back end.
      const terminals = await listEndingTerminals(root.terminal, endSessions || !agentsOutliveUs())
      // Left work is counted for a plain quit alone. For an update or a deletion it adds 0 to the
      // sessions and terminals.
      const left = mode === 'self' ? findLeftWork(profiles) : null
      return {
        sessions: root.agent.countBusySessions() + (left?.sessions ?? 0),
        endsSessions: left?.endsSessions ?? false,
        terminals: terminals.length + (left?.terminals ?? 0),
        unsavedWindows: guard.countUnsaved(),
      }
    },
    // The main window is the fallback for when no window has the focus.
    ask: (texts) => confirmQuit(texts, windows.main(), { shell }),
    agentsOutliveUs,
    keepsAgents: () => keepsAgents(root.db),
    hasWindows: () => shell.windows().length > 0,
    reopenWindow: windows.reopenLastWindow,
    translate,
    logger,
  })
  // As a participant, this step is awaited after the person's yes and before the process exits.
  quitting.join(endLeftWork(profiles))
  const { attachCloseGuard, updateHolds } = guardWindowCloses({
    shell,
    guard,
    isQuitting: quitting.isQuitting,
    // Once it is gone, the question would stand on an empty desktop.
    wouldEndWith: (window) =>
      !quitting.isTearingDown() &&
      shell.windows().every((each) => each === window) &&
      quitting.endsWithWindows() &&
      (root.agent.countBusySessions() > 0 ||
        mayEndTerminals(root.terminal, !keepsAgents(root.db) || !agentsOutliveUs()) ||
        findLeftWork(profiles) !== null),
    quit: () => void quitting.quit(),
    translate,
    logger,
  })
  const unsavedPages = createUnsavedPages({ shell, guard, translate })
  const reload = async (window: ShellWindow) => {
    // The window may close while its question stands, so it is checked again after the wait.
    if ((await unsavedPages.mayReplace(window)) && !window.destroyed) window.page.reload()
  }
  windows.onOpened(({ window }) => {
    attachCloseGuard(window)
    window.page.on('reloadHeld', () => {
      reload(window).catch((err: unknown) => logger.warn('the window was not reloaded', { err }))
    })
    // With one window fewer, the remaining one may have become the last, whose close would end the
    // instance.
    window.on('closed', updateHolds)
    updateHolds()
  })
  // A window is told in advance whether to hold its close. Whatever feeds that decision, such as
  // busy sessions, terminals, settings or left work, has to trigger an update, or the window would
  // act on an old state.
  profiles.onWindowsChanged(updateHolds)
  root.events.on('state-changed', updateHolds)
  root.events.on('sessions-changed', updateHolds)
  root.events.on('terminals-changed', updateHolds)
  root.events.on('settings-changed', updateHolds)
  return { quitting, unsavedPages }
}
