/** The functions of a room as its neighbours call them: without the room itself, which they never see. */
export type RoomService<Functions> = {
  readonly [Name in keyof Functions]: Functions[Name] extends (room: never, ...args: infer Args) => infer Answer
    ? (...args: Args) => Answer
    : never
}

export function bindRoom<Room, Functions extends Record<string, (room: NoInfer<Room>, ...args: never[]) => unknown>>(
  room: Room,
  functions: Functions,
): RoomService<Functions> {
  const bound = Object.entries(functions).map(([name, run]) => [name, run.bind(undefined, room)])
  return Object.fromEntries(bound) as RoomService<Functions>
}
