import { randomUUID } from 'node:crypto'
import { parseCombo } from '#contract/hotkeys/combos.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Hotkeys } from '../shell.ts'
import { propertiesOf, toDictionary, type RemoteObject, type SessionBus, type TypedValues } from './session-bus.ts'

const portal: RemoteObject = {
  service: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.GlobalShortcuts',
}
const shortcutId = 'shortcut'

/**
 * Keys for the whole desktop where no program may grab them, as on Wayland. The desktop asks the person, who may choose
 * another key. Null where it has no such portal.
 */
export async function createPortalHotkeys(
  bus: SessionBus,
  desktopEntry: string,
  logger: ScopedLogger,
): Promise<Hotkeys | null> {
  try {
    await bus.call(propertiesOf(portal), 'Get', 'ss', [portal.interface, 'version'])
  } catch (err) {
    logger.debug('this desktop has no keys for the whole desktop', { err })
    return null
  }
  // Older portals find out by themselves which program asks.
  const registry = { ...portal, interface: 'org.freedesktop.host.portal.Registry' }
  await bus.call(registry, 'Register', 'sa{sv}', [desktopEntry, []]).catch(() => {})

  /** The keys by the session that the portal keeps for each. */
  const sessions = new Map<string, { accelerator: string; run: () => void }>()
  await bus.onSignal(portal, 'Activated', (session) => sessions.get(String(session))?.run())

  /** The portal answers a request by a signal of an object whose path follows from our names. */
  const ask = async (method: string, signature: string, args: unknown[], options: TypedValues) => {
    const token = `orvane_${randomUUID().replaceAll('-', '')}`
    const sender = bus.name.slice(1).replaceAll('.', '_')
    const request = {
      service: portal.service,
      path: `/org/freedesktop/portal/desktop/request/${sender}/${token}`,
      interface: 'org.freedesktop.portal.Request',
    }
    const answer = Promise.withResolvers<Record<string, unknown> | null>()
    await bus.onSignal(request, 'Response', (code, results) =>
      answer.resolve(code === 0 ? (results as Record<string, unknown>) : null),
    )
    await bus.call(portal, method, signature, [...args, toDictionary({ handle_token: ['s', token], ...options })])
    return answer.promise
  }
  const close = (session: string) =>
    bus.call({ ...portal, path: session, interface: 'org.freedesktop.portal.Session' }, 'Close')

  return {
    async register(accelerator, run) {
      const sessionToken = `orvane_${randomUUID().replaceAll('-', '')}`
      const created = await ask('CreateSession', 'a{sv}', [], { session_handle_token: ['s', sessionToken] })
      if (!created) return false
      const session = String(created.session_handle)
      const shortcut = toDictionary({
        description: ['s', 'Orvane'],
        preferred_trigger: ['s', describeTrigger(accelerator)],
      })
      const bound = await ask('BindShortcuts', 'oa(sa{sv})sa{sv}', [session, [[shortcutId, shortcut]], ''], {})
      if (bound) sessions.set(session, { accelerator, run })
      else await close(session)
      return bound !== null
    },
    async unregister(accelerator) {
      const [session] = sessions.entries().find(([, each]) => each.accelerator === accelerator) ?? []
      if (session === undefined) return
      sessions.delete(session)
      await close(session)
    },
  }
}

/** A key as the portal writes it: `SHIFT+ALT+n`. */
export function describeTrigger(accelerator: string): string {
  const { key, mod, ctrl, alt, shift } = parseCombo(accelerator)
  return [(mod || ctrl) && 'CTRL', alt && 'ALT', shift && 'SHIFT', key].filter(Boolean).join('+')
}
