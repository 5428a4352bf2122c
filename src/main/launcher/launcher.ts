import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import type { LauncherHandOff } from '#contract/desktop-channels/launcher.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { DesktopContext } from '../desktop-context.ts'

/** A task on its way from the launcher window to a main window, whose page may still have to load. */
interface Waiting {
  handOff: LauncherHandOff
  window: ShellWindow
}

/** Passes what the launcher window starts to a main window. Without one, the last comes back. */
export function installLauncher({ windows, offer }: Pick<DesktopContext, 'windows' | 'offer'>): void {
  let waiting: Waiting[] = []

  offer({
    'native:launcher:open-task': ({ window: launcher }, given) => {
      if (windows.kindOf(launcher) !== 'launcher') throw new Error('Only the launcher window hands tasks over')
      const handOff = readHandOff(given)
      const window = windows.targets.pick({ taskId: handOff.taskId }, 'local') ?? windows.reopenLastWindow()
      waiting.push({ handOff, window })
      windows.bringToFront(window)
      window.page.send(windowEvents.launcherNavigate)
      launcher.close()
    },
    'native:launcher:close': ({ window }) => {
      if (windows.kindOf(window) === 'launcher') window.close()
    },
    'native:launcher:consume-pending': ({ window }): LauncherHandOff[] => {
      if (windows.kindOf(window) !== 'main') return []
      // What was meant for a window that has closed goes to the next one that asks.
      const isFor = (each: Waiting) => each.window === window || each.window.destroyed
      const taken = waiting.filter(isFor)
      waiting = waiting.filter((each) => !isFor(each))
      return taken.map(({ handOff }) => handOff)
    },
  })
}

function readHandOff(given: unknown): LauncherHandOff {
  const fields = recordOf(given)
  const [taskId, launch] = [textOf(fields?.taskId), textOf(fields?.launch)]
  if (!taskId) throw new Error('Invalid launcher hand-off')
  return { taskId, ...(launch && { launch }) }
}
