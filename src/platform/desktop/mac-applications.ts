import { spawnCapture } from '#backend/foundation/processes/run-program.ts'
import { runDesktopScript } from './desktop-script.ts'

export type MacArrangement = 'hide' | 'hide-others' | 'show-all'

/** Does what the first menu of a Mac's program offers for it and the others. `pid` is that of our windows. */
export async function arrangeMacApplications(
  pid: number,
  what: MacArrangement,
  runScript = runDesktopScript,
): Promise<void> {
  await runScript(arrangeScript, { pid, what })
}

const arrangeScript = `ObjC.import('AppKit')
  const programs = $.NSWorkspace.sharedWorkspace.runningApplications
  for (let i = 0; i < programs.count; i++) {
    const program = programs.objectAtIndex(i)
    // The others have no windows. A 64-bit number reaches scripts as a text.
    if (Number(program.activationPolicy) !== 0) continue
    const isOurs = program.processIdentifier === input.pid
    if (input.what === 'show-all') program.unhide
    else if (isOurs === (input.what === 'hide')) program.hide
  }`

/**
 * Opens an address, or without one a new window, in the person's own browser, where that is the same application as
 * `program`, which shows our windows. A new start of it has the person's profile, and hands over to one that runs with
 * that already.
 */
export async function openInPersonsBrowser(program: string, url?: string): Promise<boolean> {
  const application = program.replace(/(\.app)\/Contents\/.*/, '$1')
  const outcome = await spawnCapture('open', ['-n', '-a', application, ...(url ? ['--args', url] : [])])
  return outcome.kind === 'result' && outcome.result.exitCode === 0
}
