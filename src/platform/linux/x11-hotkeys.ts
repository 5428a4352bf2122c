import { promisify } from 'node:util'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Hotkeys } from '../shell.ts'
import { findKey, lockStates, type Keyboard } from './x11-keys.ts'
import type { XDisplay } from 'x11'

const asynchronous = 1

interface Grab {
  keycode: number
  /** The modifiers to grab, one sum for each state of Caps Lock and Num Lock. */
  states: number[]
}

interface Registration {
  run: () => void
  grab: Grab | null
}

/** Keys that reach us while another program has the keyboard. Null without an X11 display. */
export async function createX11Hotkeys(
  display: string,
  logger: ScopedLogger,
): Promise<(Hotkeys & { close: () => void }) | null> {
  const x11 = await import('x11')
  let screen: XDisplay
  try {
    screen = await promisify(x11.createClient)({ display, shm: false })
  } catch (err) {
    logger.warn('keys for the whole desktop are not possible without its display', { err })
    return null
  }
  const { client, min_keycode: firstKeycode, max_keycode: lastKeycode } = screen
  client.on('error', (err) => logger.warn('the display refused a request', { err }))
  const root = screen.screen[0]!.root
  /** A key is free before it is taken again, and the keyboard doesn't change meanwhile. */
  const turns = createKeyedQueue()
  const inTurn = <Value>(job: () => Promise<Value>) => turns.run('keys', job)
  const registered = new Map<string, Registration>()

  const readKeyboard = async (): Promise<Keyboard> => ({
    firstKeycode,
    symbols: await promisify(client.GetKeyboardMapping.bind(client))(firstKeycode, lastKeycode - firstKeycode + 1),
    modifiers: await promisify(client.GetModifierMapping.bind(client))(),
  })
  let keyboard = await readKeyboard()

  const ended = new Promise<void>((resolve) => client.on('end', resolve))
  /** Whether the server agreed. It refuses what another program has grabbed, and a display that is gone answers nothing. */
  const request = (send: (callback: (err: Error | null) => unknown) => void) =>
    new Promise<boolean>((resolve) => {
      void ended.then(() => resolve(false))
      send((err) => {
        resolve(!err)
        // Else the library reports the error once more.
        return true
      })
    })
  const ungrab = async ({ keycode, states }: Grab) => {
    await Promise.all(states.map((state) => request((done) => client.UngrabKey(root, keycode, state, done))))
  }
  const grab = async (accelerator: string): Promise<Grab | null> => {
    const key = findKey(accelerator, keyboard)
    if (!key) return null
    const grabbed = { keycode: key.keycode, states: lockStates(keyboard).map((locks) => locks | key.modifiers) }
    const outcomes = await Promise.all(
      grabbed.states.map((state) =>
        request((done) => client.GrabKey(root, 0, state, key.keycode, asynchronous, asynchronous, done)),
      ),
    )
    if (outcomes.every(Boolean)) return grabbed
    await ungrab({ ...grabbed, states: grabbed.states.filter((_state, index) => outcomes[index]) })
    return null
  }

  client.on('event', ({ name, keycode, buttons }) => {
    if (name === 'MappingNotify') void inTurn(regrab)
    if (name !== 'KeyPress') return
    const isPressed = ({ grab: its }: Registration) => its?.keycode === keycode && its.states.includes(buttons & 0xff)
    registered.values().find(isPressed)?.run()
  })
  /** Grabs all keys anew: on another keyboard layout the same character may lie on another key. */
  const regrab = async () => {
    keyboard = await readKeyboard()
    for (const [accelerator, registration] of registered) {
      if (registration.grab) await ungrab(registration.grab)
      registration.grab = await grab(accelerator)
    }
  }

  return {
    register: (accelerator, run) =>
      inTurn(async () => {
        const grabbed = await grab(accelerator)
        if (grabbed) registered.set(accelerator, { run, grab: grabbed })
        return grabbed !== null
      }),
    unregister: (accelerator) =>
      inTurn(async () => {
        const its = registered.get(accelerator)?.grab
        registered.delete(accelerator)
        if (its) await ungrab(its)
      }),
    close: () => client.terminate(),
  }
}
