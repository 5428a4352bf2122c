/**
 * What agent programs run as their hooks and their status line, and what extensions inside them import. The back end
 * copies it into the data folder, so this folder imports nothing but Node's own modules: a shared chunk would be missing.
 */
import { readFileSync } from 'node:fs'
import { parseObject } from './exchange.ts'
import { deliverHookEvent } from './hook-events.ts'
import { waitForInbox } from './inbox-wait.ts'
import { forwardStatusLine } from './statusline-forwarder.ts'

export { reportHookEvent } from './hook-events.ts'
export { takePrompts } from './inbox-wait.ts'
export { sendSealedEvent } from './sealed-events.ts'

/** The exit code with which a waiting hook wakes its agent, which then reads the error output. */
const wakeExitCode = 2

async function readInput(): Promise<string> {
  try {
    return readFileSync(0, 'utf8')
  } catch {
    // A pipe that doesn't block can only be read as a stream.
    return Buffer.concat(await process.stdin.toArray()).toString('utf8')
  }
}

async function run([command, providerId = '', detail = '']: string[]): Promise<void> {
  const input = await readInput()
  if (command === 'hook') {
    const answer = await deliverHookEvent({ providerId, event: detail, hookInput: parseObject(input) }, true)
    if (answer) process.stdout.write(JSON.stringify(answer))
  } else if (command === 'statusline-forwarder') {
    await forwardStatusLine(providerId, input, Buffer.from(detail, 'base64url').toString())
  } else if (command === 'inbox-wait') {
    const news = await waitForInbox()
    if (news === undefined) return
    process.stderr.write(news)
    process.exitCode = wakeExitCode
  }
}

// Whatever goes wrong here must not disturb the agent.
if (import.meta.main) run(process.argv.slice(2)).catch(() => {})
