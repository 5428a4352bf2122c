/*
 * Turns one helper process into a tray and hotkeys, and adds notifications on Windows. Orders
 * carry ids drawn from `lastId`, and reports bring them back, to be looked up in `clicks` or
 * `keys` for the callback to run. Callbacks never leave this process. Once the helper is gone for
 * good, the icon counts as hidden and no key can be registered.
 */
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { parseCombo } from '#contract/hotkeys/combos.ts'
import type { DesktopServices } from '../desktop-services.ts'
import { Events } from '../events.ts'
import { encodePng, type Picture } from '../picture.ts'
import type { Hotkeys, MenuItem, Tray } from '../shell.ts'
import { startHelper, type HelperCommand, type HelperMenuItem } from './helper-link.ts'
import { macHelper } from './mac-helper.ts'
import { windowsHelper } from './windows-helper.ts'
import { createWindowsNotifications } from './windows-notifications.ts'

/** What a desktop offers to scripts alone. A Mac's notifications are the browser's. */
export function startScriptedServices(
  logger: ScopedLogger,
  command: HelperCommand = process.platform === 'darwin' ? macHelper : windowsHelper(),
): DesktopServices {
  const events = new Events<{ click: []; held: [ids: number[]]; shown: [isShown: boolean] }>()
  let clicks = new Map<number, NonNullable<MenuItem['click']>>()
  const keys = new Map<string, { id: number; run: () => void }>()
  // Menu items and keys share this counter and no id is used twice, so a late report can't hit a
  // newer item or key.
  let lastId = 0
  const helper = startHelper(
    command,
    (report) => {
      if (report.event === 'click') events.emit('click')
      if (report.event === 'held') events.emit('held', report.ids)
      if (report.event === 'chosen') clicks.get(report.id)?.(null)
      if (report.event === 'pressed')
        keys
          .values()
          .find(({ id }) => id === report.id)
          ?.run()
    },
    logger,
  )
  let hasIcon = true
  void helper.gone.then(() => {
    hasIcon = false
    events.emit('shown', false)
  })

  const describe = (item: MenuItem): HelperMenuItem => {
    // The id is taken before the submenu is described: as the first menu, "More" holding "Quit"
    // would get 1 and 2.
    const id = ++lastId
    const enabled = item.enabled !== false
    if (item.click && enabled) clicks.set(id, item.click)
    return {
      id,
      label: item.label ?? '',
      kind:
        item.type === 'separator'
          ? 'separator'
          : item.type === 'checkbox' || item.type === 'radio'
            ? 'checkbox'
            : 'normal',
      enabled,
      checked: item.checked === true,
      icon: item.icon ? encodePng(item.icon).toString('base64') : '',
      items: (item.submenu ?? []).map(describe),
    }
  }
  const createTray = async (images: readonly Picture[]): Promise<Tray> => {
    // Kept between calls because every order must name both icon and text, even when only one has
    // changed.
    const shown = { icon: encodeLargest(images), toolTip: '' }
    const show = () => helper.send({ part: 'tray', ...shown })
    show()
    return {
      setImage(next) {
        shown.icon = encodeLargest(next)
        show()
      },
      setToolTip(text) {
        shown.toolTip = text
        show()
      },
      setMenu(items) {
        // Forgets the callbacks of the former menu; a click on it that is still under way finds
        // nothing and is dropped. The new ones are in place before the order goes out, since
        // `describe` runs first.
        clicks = new Map()
        helper.send({ part: 'menu', items: items.map(describe) })
      },
      onClick: (listener) => events.on('click', listener),
      isShown: () => hasIcon,
      onShownChanged: (listener) => events.on('shown', listener),
    }
  }

  /** Answers the ids of the keys that are held now. The helper reports them after each order. */
  const sendKeys = async (): Promise<readonly number[]> => {
    const report = Promise.withResolvers<readonly number[]>()
    // Listens before sending. A report doesn't say which order it answers, so the next one is
    // taken, and calls must wait for one another.
    const stop = events.on('held', report.resolve)
    helper.send({
      part: 'hotkeys',
      keys: keys
        .entries()
        .map(([accelerator, { id }]) => ({ id, ...parseCombo(accelerator) }))
        .toArray(),
    })
    // Without a helper no report comes; the empty list then keeps callers from waiting forever.
    const held = await Promise.race([report.promise, helper.gone.then(() => [])])
    stop()
    return held
  }
  const hotkeys: Hotkeys = {
    async register(accelerator, run) {
      const id = ++lastId
      // Must be in the map before `sendKeys`, which sends the whole map. If the key is refused,
      // dropping the entry is enough, as the next order won't list it.
      keys.set(accelerator, { id, run })
      if ((await sendKeys()).includes(id)) return true
      keys.delete(accelerator)
      return false
    },
    async unregister(accelerator) {
      // Its report would be taken for that of the next key.
      if (keys.delete(accelerator)) await sendKeys()
    },
  }

  const notify = process.platform === 'win32' ? createWindowsNotifications(logger) : null
  return { tray: createTray, hotkeys, notify, setLauncherCount: null, close: async () => helper.close() }
}

/**
 * The list must not be empty, and its last picture has to be the largest, for sizes aren't
 * compared.
 */
const encodeLargest = (images: readonly Picture[]) => encodePng(images.at(-1)!).toString('base64')
