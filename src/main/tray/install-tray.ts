/*
 * Gathers what waits for the person, from the reports of pages and from this process's own
 * sessions, and shows it in the tray and on the program's icon. Reports are collected at once,
 * while `follow` sets up badge and tray only after `afterStart` and `joinDesktop`. There a
 * debounced `refresh` reads all reports into the shared `reports`, from which badge, status
 * tracker and menu draw, so they agree with each other. Exit stops the listeners before it clears
 * the badge.
 */
import type { NeedsYouReport } from '#common/attention/needs-you.ts'
import type { SessionBuckets } from '#common/attention/session-buckets.ts'
import { recordOf } from '#common/json/read.ts'
import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import { settings } from '#contract/settings/values.ts'
import { debounce } from '#backend/foundation/events/debounce.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import { Events } from '#platform/events.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { DesktopContext } from '../desktop-context.ts'
import { localMachine } from '../windows/app-windows.ts'
import { updateDockBadge } from './dock-badge.ts'
import { machineReports, remoteBucketReports } from './machine-reports.ts'
import { parseNeedsYouReport } from './needs-you-report.ts'
import { taskStatusText } from './status-texts.ts'
import { createTrayActions, listTrayProfiles } from './tray-actions.ts'
import { drawOverlay } from './tray-pictures.ts'
import { trayStatusTracker } from './tray-status.ts'
import { createTray, type AppTray } from './tray.ts'
import { createLocalSummary, joinReports, levelOfReport } from './waiting-tasks.ts'

/** Several things change together when an agent asks or a window opens. */
const refreshMs = 100
/**
 * Upper limit while changes keep coming: with one every 50 ms the wait of 100 ms would never run
 * out, so a refresh comes after 500 ms anyway.
 */
const longestRefreshMs = 500
/** A panel that restarts takes the icon away for a moment. */
const panelReturnMs = 30_000

/** Tells beside the clock and on the program's icon what waits. Only the default profile's instance does. */
export function installTray(desktop: DesktopContext): void {
  const { shell, root, windows, tracker, profiles, quitting, systemDark, translate, onLanguageChanged, afterStart } =
    desktop
  if (!profiles.isDefaultProfile) return
  const logger = desktop.logger.child('tray')

  // Undefined for a window that is closed or not a main window, whose reports then don't count.
  const machineOf = (windowId: number) => {
    const window = windows.list('main').find(({ id }) => id === windowId)
    return window && windows.machineOf(window)
  }
  const needsYou = machineReports<NeedsYouReport>({ machineOf })
  // Hides this machine from `remote`, so its sessions aren't taken from a page as well as from the
  // back end.
  const unlessLocal = (machine: string | undefined) => (machine === localMachine ? undefined : machine)
  const remote = remoteBucketReports({ machineOf: (windowId) => unlessLocal(machineOf(windowId)) })
  // For `remote`, a move from this machine to `x` arrives as undefined to `x`, which only
  // announces a change. From `x` to `y` the window's old report is dropped, as it tells of `x`.
  windows.onMoved((windowId, previous, next) => {
    needsYou.bindingChanged(windowId, previous, next)
    remote.bindingChanged(windowId, unlessLocal(previous), unlessLocal(next))
  })
  tracker.afterClosed(({ windowId }) => {
    needsYou.forget(windowId)
    remote.forget(windowId)
  })
  shell.ipc.on(windowEvents.needsYou, ({ window }, value) => {
    const report = parseNeedsYouReport(value)
    // A report that doesn't parse is ignored, and the window's earlier one stays.
    if (report) needsYou.report(window.id, report)
  })
  shell.ipc.on(windowEvents.sessionBuckets, ({ window }, value) => remote.report(window.id, parseBuckets(value)))

  const summarizeLocal = createLocalSummary(root)
  const readReports = () => {
    const reports = needsYou.latest()
    // Fills in for this machine only when no window reports on it. `latest` builds a new map each
    // time, so the addition doesn't reach the stored reports.
    if (!reports.has(localMachine)) reports.set(localMachine, summarizeLocal(translate()))
    return reports
  }

  // A failure in any of these steps, `follow` included, is logged and goes no further.
  void afterStart
    .then(() => shell.joinDesktop())
    .then(follow)
    .catch((err: unknown) => logger.error('the desktop does not show what waits', { err }))

  async function follow() {
    const events = new Events<{ read: [] }>()
    let reports = readReports()
    let tray: AppTray | null = null
    const badge = updateDockBadge({
      platform: process.platform,
      setDockBadge: (text) => shell.app.setBadge(text),
      setLauncherCount: (count) => shell.app.setLauncherCount(count),
      mainWindows: () => windows.list('main'),
      isMainWindow: (window) => windows.kindOf(window) === 'main',
      overlayImage: drawOverlay,
      describe: (count) => translate()('tray.tasks.attention', { count }),
      debug: (message) => logger.debug(message),
    })
    const exit = new AbortController()
    const refresh = debounce(
      () => {
        // The delay can let a refresh run after the database has closed, and the setting below is
        // read from it.
        if (root.db.isClosed()) return
        // Has to come before the event, because the status tracker answers `read` by asking for
        // `levels`, which look at `reports`.
        reports = readReports()
        events.emit('read')
        // Only an explicit `false` turns the badge off; a setting that was never stored counts as
        // on.
        const isEnabled = root.db.getSettingParsed(settings['notifications.app-icon-badge'].key) !== false
        badge.update(joinReports(reports).attention, isEnabled)
        tray?.refresh()
      },
      refreshMs,
      { maxWait: longestRefreshMs, cancellation: exit.signal },
    )
    const status = trayStatusTracker({
      events: root.events,
      listSessions: root.agent.listSessions,
      remote,
      needsYou: {
        levels: () => new Map([...reports].map(([machine, report]) => [machine, levelOfReport(report)])),
        subscribe: (listener) => events.on('read', listener),
      },
      onChange({ level }) {
        tray?.setLevel(level)
        tray?.refresh()
      },
    })
    // The menu lists each window's title and marks the focused one, so both events call for a
    // refresh.
    const followWindow = (window: ShellWindow) => {
      badge.windowCreated(window)
      window.on('focus', refresh)
      window.on('titled', refresh)
    }
    // Takes the windows that are open already; `onOpened` below brings the later ones.
    windows.list('main').forEach(followWindow)
    const stops = [
      needsYou.subscribe(refresh),
      profiles.onChanged(refresh),
      profiles.onWindowsChanged(refresh),
      onLanguageChanged(() => {
        // `badge.update` draws nothing while the count stays the same, so new words need a redraw
        // of their own.
        badge.redraw()
        refresh()
      }),
      windows.onOpened(({ window }) => followWindow(window)),
      listen(root.events, {
        'sessions-changed': refresh,
        'state-changed': refresh,
        'tasks-changed': refresh,
        'task-rows-changed': refresh,
        'terminals-changed': refresh,
        'settings-changed': refresh,
      }),
    ]
    tracker.afterClosed(refresh)
    shell.app.onExit(async () => {
      for (const stop of stops) stop()
      // Windows that close after this would still ask for one.
      exit.abort()
      status.dispose()
      badge.dispose()
    })
    // Shows what waits already, without an event to set it off, and does so for the badge even
    // where there is no tray.
    refresh()

    if (!shell.tray) return
    tray = await createTray({
      createIcon: shell.tray,
      platform: process.platform,
      translate,
      systemDark: {
        isDark: systemDark.isDark,
        subscribe: (listener) =>
          process.platform === 'linux' ? systemDark.subscribe(listener) : shell.theme.onUpdated(listener),
      },
      content() {
        // Uses the last reading instead of a new one, so the menu can't differ from the badge.
        const waiting = joinReports(reports)
        const text = taskStatusText(translate(), waiting)
        return {
          toolTip: text,
          status: text,
          needsYou: waiting.rows,
          windows: windows.list('main').map((window) => ({
            id: window.id,
            label: window.title || 'Orvane',
            focused: window.focused,
            focus: () => windows.bringToFront(window),
          })),
          profiles: listTrayProfiles(desktop),
        }
      },
      actions: () => createTrayActions(desktop),
    })
    // A level that changed while the tray was being created went to null in `onChange`, so it is
    // caught up here.
    tray.setLevel(status.getStatus().level)
    quitting.keepAlive(tray.isShown)
    tray.onShownChanged((isShown) => {
      // `keepAliveChanged` is told only after the delay, so a short absence of the icon has time
      // to pass. `unref` keeps this timer from holding the process open.
      if (!isShown) setTimeout(quitting.keepAliveChanged, panelReturnMs).unref()
    })
  }
}

/** Ids of sessions in each bucket, as the page of another machine gives them. */
function parseBuckets(value: unknown): SessionBuckets {
  // Anything but an object gives four empty lists, and within a list whatever isn't a string is
  // dropped: `[1, 'a']` becomes `['a']`.
  const given = recordOf(value)
  const idsOf = (bucket: keyof SessionBuckets) => {
    const ids = given?.[bucket]
    return Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : []
  }
  return { blocked: idsOf('blocked'), failed: idsOf('failed'), unread: idsOf('unread'), working: idsOf('working') }
}
