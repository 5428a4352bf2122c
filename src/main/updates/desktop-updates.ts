/*
 * Ties the update machinery to the desktop: one half builds the object through which updates are
 * checked and installed, the other connects it to windows, timers and the end of the program. An
 * install request passes from the confirmation to the installer, which calls back here to ask
 * about unsaved pages and to end the other profiles before anything is replaced. The work for
 * other profiles is set up even where there is no updates object.
 */
import { CancellationError } from '#common/async/cancellation.ts'
import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { DesktopContext } from '../desktop-context.ts'
import { resumeSwitch } from '../start/switches.ts'
import { createAppUpdater, type AppUpdater } from './app-updater.ts'
import { createProfileUpdateHooks, quitOtherProfilesOnQuit } from './profiles-around-update.ts'
import { createUpdateStager } from './update-stager.ts'
import { createUpdaterLogger } from './updater-logger.ts'
import type { Updates } from './updates.ts'

const firstCheckMs = 20_000
/**
 * Four hours: 4 × 60 × 60,000 = 14,400,000 ms.
 */
const checkMs = 4 * 60 * 60_000

type UpdatedDesktop = Pick<
  DesktopContext,
  'shell' | 'root' | 'state' | 'quitting' | 'unsavedPages' | 'profiles' | 'translate' | 'logger'
>

/** Updates the program for all profiles of this computer. Null in every instance but one. */
export function createDesktopUpdates(desktop: UpdatedDesktop): Updates | null {
  const { shell, root, state, quitting, unsavedPages, profiles, translate } = desktop
  const { updater, dialog } = shell
  // Callers must take null as normal: `installUpdates` then still looks after the profiles, but
  // offers pages nothing and starts no checks.
  if (!updater || !profiles.isDefaultProfile) return null
  const logger = desktop.logger.child('updater')
  updater.log = createUpdaterLogger(logger)
  const others = createProfileUpdateHooks({ profiles, log: logger })
  /** The person has agreed to lose what these have not saved. */
  let givenUp: readonly ShellWindow[] = []

  const appUpdater = createAppUpdater({
    updater,
    updateStager: createUpdateStager(updater, logger),
    async onQuitForUpdate() {
      // They may have gone on writing while the tool calls of agents were waited for.
      for (const window of shell.windows()) {
        // A window is asked about unless it was at risk when the person confirmed. The installer
        // takes a cancellation as the person's choice: it undoes its preparations and reports no
        // error.
        if (!givenUp.includes(window) && !(await unsavedPages.mayReplace(window))) throw new CancellationError()
      }
      // Answers the profiles that stayed open. If there are any, the error below stops the install
      // before files change, and `onInstallFailed` reopens those that did end.
      const left = await others.quitRunningProfiles(others.runningProfiles(), 'update')
      if (left.length === 0) return
      const t = translate()
      const names = new Intl.ListFormat(t.locale, { type: 'conjunction' }).format(others.namesOf(left))
      throw new Error(t('updater.profilesRunning', { count: left.length, names }))
    },
    onInstallFailed: others.relaunchProfilesAfterUpdate,
    flushWindowState: () => state.windowState?.persist(),
    exitForUpdate: () => quitting.exit({ mode: 'update' }),
    exitNow: () => process.exit(),
    // Read at each install, not once at the start. Null makes the installer go on without waiting
    // for tool calls.
    getMcpRestartDrain: () => root.mcpRestartDrain,
    translate,
    dialog,
    env: process.env,
    startArguments: [resumeSwitch],
    logger,
  })

  return {
    status: appUpdater.status,
    on: appUpdater.on,
    updateState: appUpdater.state,
    onUpdateStateChanged: (listener) => appUpdater.on('status-changed', listener),
    checkForUpdates: appUpdater.check,
    // A second call during the wait only cuts that wait short; the first call is still pending and
    // carries on to the install.
    async installUpdate() {
      // Asked twice, the person is tired of waiting for agents' tool calls.
      if (appUpdater.status().restart.phase === 'waiting') return appUpdater.skipWait()
      // Taken before the question: work begun while the dialog is open is not part of what the
      // person agreed to lose, so `onQuitForUpdate` asks about it.
      const unsaved = shell.windows().filter(unsavedPages.isAtRisk)
      if (!(await quitting.confirm({ mode: 'update' }))) return
      givenUp = unsaved
      await appUpdater.install()
    },
  }
}

/** Offers updates to pages, and sees to the other profiles when this program ends and starts. */
export function installUpdates({
  shell,
  quitting,
  profiles,
  updates,
  offer,
  logger,
  afterStart,
}: Pick<DesktopContext, 'shell' | 'quitting' | 'profiles' | 'updates' | 'offer' | 'logger' | 'afterStart'>): void {
  const { updater } = shell
  const log = logger.child('updater')
  const others = createProfileUpdateHooks({ profiles, log })
  quitting.join({
    otherProfileNames: others.runningOtherProfileNames,
    // Judged at the moment of quitting. With an update ready to install, the profiles that end are
    // noted for a restart, and one that stays disarms the install; otherwise they are just asked
    // to quit.
    beforeExit: () =>
      quitOtherProfilesOnQuit({
        running: others.runningProfiles(),
        quit: others.quitRunningProfiles,
        installOnQuit:
          updater?.installOnQuit && updates?.updateState() === 'ready'
            ? { disarm: () => void (updater.installOnQuit = false) }
            : null,
        log,
      }),
  })
  // Only one of these two does anything in a given instance: the watch needs the coordinator to be
  // absent, the relaunch needs it present.
  void afterStart.then(() => {
    others.startCoordinatorWatch()
    return others.relaunchProfilesAfterUpdate()
  })
  // Stands before the return below, because instances without updates run the watch too.
  shell.app.onExit(async () => others.stopCoordinatorWatch())
  if (!updates || !updater) return

  offer({
    'native:updater:status': () => updates.status(),
    'native:updater:check': () => updates.checkForUpdates(),
    'native:updater:install': () => updates.installUpdate(),
  })
  // Windows are listed anew for each event, so those opened later hear it as well.
  tellPages(updates, (event, ...details) => shell.windows().forEach(({ page }) => page.send(event, ...details)))

  void afterStart.then(async () => {
    // A failed clean-up is only logged; a rejection here would keep both timers from being set.
    await updater.tidyUp().catch((err: unknown) => log.warn('old versions could not be removed', { err }))
    const check = () => void updates.checkForUpdates({ isQuiet: true })
    // Counted from the end of the clean-up: checks come after 20 seconds, then at 4 hours, 8 hours
    // and so on. Neither timer keeps the process alive.
    setTimeout(check, firstCheckMs).unref()
    setInterval(check, checkMs).unref()
  })
}

function tellPages(updater: Pick<AppUpdater, 'on'>, send: (event: string, ...details: unknown[]) => void): void {
  updater.on('status-changed', (status) => send(windowEvents.updateStatusChanged, status))
  updater.on('update-available', (version) => send(windowEvents.updateAvailable, version))
  updater.on('update-downloaded', (update) => send(windowEvents.updateDownloaded, update))
  updater.on('update-not-available', () => send(windowEvents.updateNotAvailable))
  updater.on('download-progress', (download) => send(windowEvents.updateProgress, download))
  updater.on('error', (message, operation) => send(windowEvents.updaterError, message, operation))
}
