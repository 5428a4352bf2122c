import type { DesktopContext } from '../desktop-context.ts'
import { removeWindowList, writeWindowList } from './window-list.ts'

/** A person who goes from one window to another causes several events. */
const settleMs = 100

/** Tells the other instances which windows this one has, for as long as it runs. */
export function publishWindows({
  shell,
  windows,
  tracker,
  logger,
}: Pick<DesktopContext, 'shell' | 'windows' | 'tracker' | 'logger'>): void {
  const dataFolder = shell.app.path('userData')
  let timer: NodeJS.Timeout | undefined
  let lastFocused: number | null = null
  let focusedAt = 0

  const write = () => {
    timer = undefined
    const list = windows.list('main').map((window) => ({ id: window.id, label: window.title || 'Orvane' }))
    try {
      writeWindowList(dataFolder, { windows: list, lastFocused, focusedAt })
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
  // The last thing that this process does: whoever sees the list go finds it ended.
  process.once('exit', () => removeWindowList(dataFolder))
}
