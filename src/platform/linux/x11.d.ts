/** What is used here of the package `x11`, which brings no types. */
declare module 'x11' {
  type Callback<Value> = (err: Error | null, value: Value) => unknown

  export interface XClient {
    GetKeyboardMapping(firstKeycode: number, count: number, callback: Callback<number[][]>): void
    /** Rows of key codes: Shift, Lock, Control and Mod1 to Mod5. */
    GetModifierMapping(callback: Callback<number[][]>): void
    GrabKey(
      window: number,
      ownerEvents: number,
      modifiers: number,
      keycode: number,
      pointerMode: number,
      keyboardMode: number,
      callback: Callback<void>,
    ): void
    UngrabKey(window: number, keycode: number, modifiers: number, callback: Callback<void>): void
    on(event: 'event', listener: (event: { name?: string; keycode: number; buttons: number }) => void): void
    on(event: 'error', listener: (err: Error) => void): void
    on(event: 'end', listener: () => void): void
    terminate(): void
  }

  export interface XDisplay {
    client: XClient
    screen: { root: number }[]
    min_keycode: number
    max_keycode: number
  }

  export function createClient(options: { display: string; shm: false }, callback: Callback<XDisplay>): XClient
}
