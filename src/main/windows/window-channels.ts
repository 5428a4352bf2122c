/*
 * Answers the requests that pages make about windows: closing their own, opening one on this
 * computer, focusing another and listing the main ones. Opening turns an unchecked target into a
 * first route. The list combines each window's machine with the count that its page last reported,
 * and pages are told when a count changes or a window has closed.
 */
import { finiteNumberOf, recordOf, textOf } from '#common/json/read.ts'
import { windowEvents, type ListedWindow } from '#contract/desktop-channels/host-bridge.ts'
import type { DesktopContext } from '../desktop-context.ts'
import type { NativeChannels } from '../native/channels.ts'
import { parseNeedsYouReport } from '../tray/needs-you-report.ts'
import { localMachine } from './app-windows.ts'
import { routeOf, routeOfChanges, routeOfFile } from './shown-target.ts'

type Context = Pick<DesktopContext, 'shell' | 'windows' | 'tracker' | 'quitting'>

export const createWindowChannels = ({ shell, windows, tracker, quitting }: Context): NativeChannels => ({
  ...listedWindows({ shell, windows, tracker }),
  'native:window:close': ({ window }) => window.close(),
  'native:window:open-local': (_page, target) => {
    const fields = recordOf(target)
    const file = textOf(fields?.file)
    if (file) return void windows.open({ initialRoute: routeOfFile(file, finiteNumberOf(fields?.line)) })
    const [taskId, sessionId] = [textOf(fields?.taskId), textOf(fields?.sessionId)]
    if (!taskId) throw new Error('Invalid window target')
    // An origin chooses the changes window. Without one, task `7` with session `s` opens
    // `#/task-detail/7?session=s`.
    const origin = recordOf(fields?.origin)
    windows.open({
      initialRoute: origin
        ? routeOfChanges(taskId, origin, sessionId)
        : routeOf({ taskId, ...(sessionId && { sessionId }) }),
    })
  },
  'native:window:focus': (_page, windowId) => {
    // Searches main windows only, so the id of an overlay window ends in the error below, as does
    // that of a closed one.
    const window = windows.list('main').find(({ id }) => id === windowId)
    if (!window) throw new Error('The window is gone')
    window.focus()
  },
  'native:app-commands:offers-quit-and-end-sessions': () => quitting.offersEndSessions(),
})

/** Windows know of each other what waits in them, whichever machine they show. */
function listedWindows({ shell, windows, tracker }: Omit<Context, 'quitting'>): NativeChannels {
  const waiting = tracker.byWindowId<number>()
  // The message carries no data; a page has to request the list again to see what changed.
  const tellPages = () => windows.list('main').forEach(({ page }) => page.send(windowEvents.windowsChanged))
  shell.ipc.on(windowEvents.needsYou, ({ window }, value) => {
    const attention = parseNeedsYouReport(value)?.attention
    // Skips reports without a readable count and those that repeat the last one, so pages are not
    // woken for nothing. A first report of 0 still goes through, as nothing is stored yet.
    if (attention === undefined || waiting.get(window.id) === attention) return
    waiting.set(window.id, attention)
    tellPages()
  })
  tracker.afterClosed(tellPages)
  return {
    'native:window:list': ({ window: own }): ListedWindow[] =>
      windows.list('main').map((window) => {
        // `null` stands both for this computer and for a window without a known machine.
        const machine = windows.machineOf(window)
        return {
          id: window.id,
          label: window.title || 'Orvane',
          isCurrent: window === own,
          machine: machine === undefined || machine === localMachine ? null : machine,
          waiting: waiting.get(window.id) ?? 0,
        }
      }),
  }
}
