// Run by ssh or git for each question of a fetch. Passes it to the person's own askpass program, and bounds how long and
// how often that may ask.
import { spawn } from 'node:child_process'
import { writeFileSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { declinablePromptStarts, unansweredSignInMark } from '#common/git/askpass.ts'

const { env } = process
const args = process.argv.slice(2)

/**
 * Leaves one file per prompt: several ssh processes count together, and the back end sees that the person was asked.
 */
function countPrompt(): boolean {
  for (let prompt = 1; prompt <= Number(env.ORVANE_ASKPASS_MAX_PROMPTS); prompt++) {
    try {
      writeFileSync(join(env.ORVANE_ASKPASS_STATE!, `prompt-${prompt}`), '', { flag: 'wx' })
      return true
    } catch {
      // Taken by an earlier prompt.
    }
  }
  return false
}

function decline(): never {
  const mayDecline = env.SSH_ASKPASS_PROMPT || declinablePromptStarts.some((start) => args[0]?.startsWith(start))
  if (!mayDecline) {
    writeSync(process.stderr.fd, `${unansweredSignInMark}\n`)
    if (process.ppid === asker) process.kill(asker)
  }
  process.exit(1)
}

const asker = process.ppid
if (!countPrompt()) decline()

const inner = spawn(env.ORVANE_ASKPASS_INNER!, args, {
  env: { ...env, SSH_ASKPASS: env.ORVANE_ASKPASS_INNER, NODE_OPTIONS: env.ORVANE_ASKPASS_USER_RUNTIME_OPTIONS },
  stdio: ['ignore', 'pipe', 'ignore'],
  // A group of its own, so that a dialog that it started closes with it.
  detached: true,
})

function closePrompt(): void {
  try {
    process.kill(-inner.pid!, 'SIGKILL')
  } catch {
    // It has just ended.
  }
  decline()
}

const answer: Buffer[] = []
inner.stdout.on('data', (chunk: Buffer) => answer.push(chunk))
inner.on('error', decline)
inner.on('close', (code) => {
  if (code !== 0) decline()
  writeSync(process.stdout.fd, Buffer.concat(answer))
  process.exit(0)
})
setTimeout(closePrompt, Number(env.ORVANE_ASKPASS_PROMPT_MS))
process.on('SIGTERM', closePrompt)
