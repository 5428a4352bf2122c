import { finiteNumberOf, recordOf, textOf } from '#common/json/read.ts'
import type { ListedWindow } from '#contract/desktop-channels/host-bridge.ts'
import type { DesktopContext } from '../desktop-context.ts'
import type { NativeChannels } from '../native/channels.ts'
import { routeOf, routeOfChanges, routeOfFile } from './shown-target.ts'

export const createWindowChannels = ({
  windows,
  quitting,
}: Pick<DesktopContext, 'windows' | 'quitting'>): NativeChannels => ({
  'native:window:close': ({ window }) => window.close(),
  'native:window:open-local': (_page, target) => {
    const fields = recordOf(target)
    const file = textOf(fields?.file)
    if (file) return void windows.open({ initialRoute: routeOfFile(file, finiteNumberOf(fields?.line)) })
    const [taskId, sessionId] = [textOf(fields?.taskId), textOf(fields?.sessionId)]
    if (!taskId) throw new Error('Invalid window target')
    const origin = recordOf(fields?.origin)
    windows.open({
      initialRoute: origin
        ? routeOfChanges(taskId, origin, sessionId)
        : routeOf({ taskId, ...(sessionId && { sessionId }) }),
    })
  },
  'native:window:list': ({ window: own }): ListedWindow[] =>
    windows.list('main').map((window) => ({
      id: window.id,
      label: window.title || 'Orvane',
      isCurrent: window === own,
    })),
  'native:window:focus': (_page, windowId) => {
    const window = windows.list('main').find(({ id }) => id === windowId)
    if (!window) throw new Error('The window is gone')
    window.focus()
  },
  'native:app-commands:offers-quit-and-end-sessions': () => quitting.offersEndSessions(),
})
