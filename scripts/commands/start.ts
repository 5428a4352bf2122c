import { hasDisplay, provideSystemPrograms } from '../setup/system-programs.ts'
import { runBuilt } from './run-built.ts'

/** Orvane in a window of its own. Where none can open, it prints an address instead. */
export default async function start(args: string[]): Promise<void> {
  if (hasDisplay() && !process.env.ORVANE_BROWSER) await provideSystemPrograms(['browser'])
  await runBuilt('main', args)
}
