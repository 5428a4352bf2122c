/**
 * An Orbiter is started without arguments and reads this from its standard input, as one JSON text up to the end.
 * Arguments and environments can be seen by other programs, and the second are inherited: a token belongs in neither.
 */
export interface OrbiterSettings {
  /** Where the Orbiter listens: a socket's path in a private folder, or a named pipe. */
  endpoint: string
  /** The secret that every `hello` must show. */
  token: string
  /** A private folder for what an agent wrote while no back end was there to store it, and for `endedFileName`. */
  folder: string
  /** The Orbiter ends itself, with all that it hosts, after so long without a back end. */
  maxDetachedMs?: number
}

/** Lies in the folder once an Orbiter that ends has nothing left running, which no later back end could find out. */
export const endedFileName = 'ended'

/** The one line on its standard output, once the endpoint takes connections. */
export const orbiterReadyLine = 'ready'
