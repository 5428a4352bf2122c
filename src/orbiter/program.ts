import type { HostedProcess, OrbiterCommand } from '#common/orbiter/frames.ts'
import type { BackEndLink } from './link.ts'

/** What an Orbiter holds: an agent that speaks in lines, or whatever runs in a terminal. */
export interface HostedProgram {
  readonly pid: number
  /** Whether the program has ended: its process id may belong to any other one then. */
  readonly hasExited: boolean
  /** Missing when the program ended before anybody could look. */
  readonly identity: HostedProcess | undefined
  /** The last numbers given out. */
  readonly last: { rx: number; tx: number; stderr: number }
  /** False for a command that this kind of program doesn't know. */
  take(command: OrbiterCommand, link: BackEndLink): boolean
  /** Ends the program with all that it started. */
  end(): Promise<void>
}
