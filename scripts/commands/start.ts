import { answerCommandLine } from '#main/start/command-line.ts'
import packageJson from '../../package.json' with { type: 'json' }
import { hasDisplay, provideSystemPrograms } from '../setup/system-programs.ts'
import { runBuilt } from './run-built.ts'

/** Orvane in a window of its own. Where none can open, it prints an address instead. */
export default async function start(args: string[]): Promise<number | undefined> {
  const answer = answerCommandLine(args, packageJson.version)
  if (answer) {
    console[answer.exitCode === 0 ? 'log' : 'error'](answer.text)
    return answer.exitCode
  }
  if (hasDisplay() && !process.env.ORVANE_BROWSER) {
    await provideSystemPrograms(['browser'], 'Orvane shows its windows in Chromium, which this machine lacks.')
  }
  await runBuilt('main', args)
  return undefined
}
