/*
 * Takes the portal's name on the session bus and serves sessions and shortcuts to programs. A
 * request returns its path at once, and the outcome follows as a signal from that path. The map of
 * bound keys is filled by binding and emptied by closing a session.
 */
import { sessionBus } from 'dbus-native'

const portalPath = '/org/freedesktop/portal/desktop'
const shortcutsInterface = 'org.freedesktop.portal.GlobalShortcuts'

export interface TestPortal {
  /** The keys that programs asked for, by session. */
  readonly bound: Map<string, string>
  /** Refuses every key, as when the person declines. */
  declines: boolean
  press(session: string): void
  end(): Promise<void>
}

/** The part of a Wayland desktop that keeps keys for programs. It answers as the real one: by a signal, later. */
export async function startTestPortal(): Promise<TestPortal> {
  const bus = sessionBus()
  const bound = new Map<string, string>()
  const answer = (sender: string, token: string, results: [string, [string, unknown]][]) => {
    // Must equal the path on which the caller already listens: sender :1.42 with token abc gives a
    // path ending in request/1_42/abc.
    const path = `${portalPath}/request/${sender.slice(1).replaceAll('.', '_')}/${token}`
    const code = portal.declines ? 1 : 0
    // Deferred, so that the method has returned its path before the signal goes out.
    setImmediate(() => bus.sendSignal(path, 'org.freedesktop.portal.Request', 'Response', 'ua{sv}', [code, results]))
    return path
  }
  type Options = Record<string, string>
  const shortcuts = {
    version: 1,
    CreateSession(options: Options, { sender }: { sender: string }) {
      const session = `${portalPath}/session/x/${options.session_handle_token}`
      // Each session has its own object, so closing one forgets only its own key.
      const close = {
        Close() {
          bound.delete(session)
          return null
        },
      }
      bus.exportInterface(close, session, {
        name: 'org.freedesktop.portal.Session',
        methods: { Close: ['', '', [], []] },
      })
      // The refusal counts here too: with declines set the code is 1, and a caller may stop before
      // it binds.
      return answer(sender, options.handle_token!, [['session_handle', ['s', session]]])
    },
    BindShortcuts(
      session: string,
      [[, shortcut]]: [[string, Options]],
      _window: string,
      options: Options,
      { sender }: { sender: string },
    ) {
      // Only the first shortcut of the list is read. A refusal leaves the map as it was.
      if (!portal.declines) bound.set(session, shortcut.preferred_trigger!)
      return answer(sender, options.handle_token!, [])
    },
  }
  bus.exportInterface(shortcuts, portalPath, {
    name: shortcutsInterface,
    methods: {
      CreateSession: ['a{sv}', 'o', ['options'], ['handle']],
      BindShortcuts: ['oa(sa{sv})sa{sv}', 'o', ['session', 'shortcuts', 'parentWindow', 'options'], ['handle']],
    },
    signals: { Activated: ['osta{sv}'] },
    properties: { version: { type: 'u', access: 'read' } },
  })
  await bus.requestName('org.freedesktop.portal.Desktop', 0)

  const portal: TestPortal = {
    bound,
    declines: false,
    // Sent for whatever session is given, bound or not; the receiver decides whether it knows it.
    press: (session) =>
      bus.sendSignal(portalPath, shortcutsInterface, 'Activated', 'osta{sv}', [session, 'shortcut', 0, []]),
    end: () => bus.close(),
  }
  return portal
}
