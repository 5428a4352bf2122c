// Run by ssh for each of its questions, in place of a terminal. Hands the question to the back end that started ssh, and
// its answer back.
import { readFileSync, writeSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import {
  askpassSessionFile,
  askpassSessionVariable,
  encodeAskpassRequest,
  type AskpassReply,
  type AskpassSessionAddress,
} from '#common/remote/askpass-wire.ts'

/** The script that starts this program makes way for it, so its parent is ssh itself. */
const asker = process.ppid
const parentCheckMs = 500

const [prompt = ''] = process.argv.slice(2)
const session = join(process.env[askpassSessionVariable]!, askpassSessionFile)
const { address, token } = JSON.parse(readFileSync(session, 'utf8')) as AskpassSessionAddress

const socket = connect(address)
let reply = ''
socket.setEncoding('utf8').on('data', (text: string) => (reply += text))
socket.on('error', () => process.exit(1))
socket.on('close', () => {
  // An ended connection without a word declines the question.
  const answer: AskpassReply = reply ? (JSON.parse(reply) as AskpassReply) : { stop: false }
  if ('text' in answer) {
    writeSync(process.stdout.fd, `${answer.text}\n`)
    process.exit(0)
  }
  if (answer.stop && process.ppid === asker) process.kill(asker)
  process.exit(1)
})
const hint = process.env.SSH_ASKPASS_PROMPT
socket.write(`${encodeAskpassRequest({ token, prompt, spawn: asker, ...(hint && { hint }) })}\n`)

// Nobody waits for the answer any more.
setInterval(() => process.ppid === asker || process.exit(1), parentCheckMs)
