import type { HostedLaunch, HostedProcess, OrbiterCommand } from '#common/orbiter/frames.ts'
import type { BackEndLink } from '../link.ts'
import type { HostedProgram } from '../program.ts'

/** A shell or an agent program in a terminal. */
export class HostedTerminal implements HostedProgram {
  readonly pid = 0
  readonly identity: HostedProcess | undefined
  readonly last = { rx: 0, tx: 0, stderr: 0 }

  static start(_launch: HostedLaunch, _size: { cols: number; rows: number }): Promise<HostedTerminal> {
    return Promise.reject(new Error('not yet'))
  }

  take(_command: OrbiterCommand, _link: BackEndLink): boolean {
    return false
  }

  end(): Promise<void> {
    return Promise.resolve()
  }
}
