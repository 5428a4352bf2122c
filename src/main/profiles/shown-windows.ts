import { isDeepStrictEqual } from 'node:util'
import type { DesktopContext } from '../desktop-context.ts'
import { removeWindowList, writeWindowList, type LeftWork } from './window-list.ts'

/** A person who goes from one window to another causes several events. */
const settleMs = 100

/**
 * Tells the other instances which windows this one has, for as long as it runs. One that only `staysForOthers` tells what works
 * there, too: they ask about it before their last window goes.
 */
export function publishWindows(
  {
    shell,
    root,
    windows,
    tracker,
    quitting,
    profiles,
    logger,
  }: Pick<DesktopContext, 'shell' | 'root' | 'windows' | 'tracker' | 'quitting' | 'profiles' | 'logger'>,
  staysForOthers: () => boolean,
): void {
  const dataFolder = shell.app.path('userData')
  let timer: NodeJS.Timeout | undefined
  let lastFocused: number | null = null
  let focusedAt = 0

  let leftWork: LeftWork | undefined
  const write = () => {
    timer = undefined
    const list = windows.list('main').map((window) => ({ id: window.id, label: window.title || 'Orvane' }))
    try {
      writeWindowList(dataFolder, { windows: list, lastFocused, focusedAt, ...(leftWork && { leftWork }) })
    } catch (err) {
      logger.warn('the other profiles do not learn of the windows of this one', { err })
    }
  }
  const writeSoon = () => void (timer ??= setTimeout(write, settleMs).unref())

  windows.onOpened(({ window }) => {
    window.on('focus', () => {
      lastFocused = window.id
      focusedAt = Date.now()
      writeSoon()
    })
    window.on('titled', writeSoon)
    writeSoon()
  })
  tracker.afterClosed(writeSoon)
  write()
  if (profiles.isDefaultProfile) followLeftWork()
  // The last thing that this process does: whoever sees the list go finds it ended.
  process.once('exit', () => removeWindowList(dataFolder))

  function followLeftWork() {
    const isLeft = () =>
      shell.windows().length === 0 &&
      !quitting.isQuitting() &&
      staysForOthers() &&
      quitting.endsWithWindows(staysForOthers)
    let looking: NodeJS.Timeout | undefined
    const look = async () => {
      looking = undefined
      const counts = isLeft() ? await quitting.countWork() : undefined
      const { sessions = 0, terminals = 0, endsSessions = false } = counts ?? {}
      const next = sessions + terminals > 0 && isLeft() ? { sessions, terminals, endsSessions } : undefined
      if (isDeepStrictEqual(next, leftWork)) return
      leftWork = next
      write()
    }
    const lookSoon = () => {
      looking ??= setTimeout(() => {
        look().catch((err: unknown) => logger.warn('the other profiles do not learn what works in this one', { err }))
      }, settleMs).unref()
    }
    windows.onOpened(lookSoon)
    tracker.afterClosed(lookSoon)
    profiles.onChanged(lookSoon)
    for (const event of ['state-changed', 'sessions-changed', 'terminals-changed', 'settings-changed'] as const) {
      root.events.on(event, lookSoon)
    }
  }
}
