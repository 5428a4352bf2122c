import { createHash } from 'node:crypto'
import { join } from 'node:path'
import type { Environment } from '../agent-adapter.ts'
import { homeOf } from '../shared/stored-files.ts'

/**
 * The names and formats that are Cursor's own. None of this was ever seen with the real program, which cannot be had
 * without its maker's servers: where Cursor turns out to differ, this file is the one to correct.
 */

export const cursorId = 'cursor'

export const homeVariable = 'CURSOR_CONFIG_DIR'
export const keyVariable = 'CURSOR_API_KEY'

export const cursorHome = (env: Environment) => env[homeVariable] || join(homeOf(env), '.cursor')

export const names = {
  program: 'cursor-agent',
  acpSessions: 'acp-sessions',
  chats: 'chats',
  projects: 'projects',
  store: 'store.db',
  metadata: 'meta.json',
  trust: '.workspace-trusted',
  config: 'cli-config.json',
  mcp: 'mcp.json',
}

export const methods = { question: 'cursor/ask_question', plan: 'cursor/create_plan' }

export const modes = [
  { id: 'ask', level: 'plan' },
  { id: 'plan', level: 'plan' },
  { id: 'agent', level: 'edit' },
] as const

export const installCommands = {
  posix: 'curl https://cursor.com/install -fsS | bash',
  windows: "irm 'https://cursor.com/install?win32=true' | iex",
}

/** The name of a workspace's folder among the chats. */
export const workspaceKey = (cwd: string) => createHash('md5').update(cwd).digest('hex')

/** The name of a workspace's folder among the projects. */
export const workspaceSlug = (cwd: string) => cwd.replace(/[^a-zA-Z0-9]+/g, '-').replace(/^-|-$/g, '')

export const metaQuery = `SELECT value FROM meta WHERE key = '0'`

/** Decodes a chat's meta record: JSON, which may be written in hexadecimal. */
export const decodeMeta = (value: string) => (value.startsWith('{') ? value : Buffer.from(value, 'hex').toString())

/**
 * The ids of a chat's messages. The root is a Protocol Buffers message whose field 1 repeats them. Fails on anything
 * else.
 */
export function messageIdsOf(root: Uint8Array): string[] {
  const ids: string[] = []
  let at = 0
  const readNumber = () => {
    for (let value = 0, factor = 1; at < root.length; factor *= 128) {
      value += (root[at]! & 127) * factor
      if (root[at++]! < 128) return value
    }
    throw new Error('The root of the chat ends inside a number')
  }
  while (at < root.length) {
    const tag = readNumber()
    const wireType = tag % 8
    if (wireType === 0) readNumber()
    const length = wireType === 2 ? readNumber() : { 0: 0, 1: 8, 5: 4 }[wireType]
    if (length === undefined || !(at + length <= root.length)) throw new Error('The root of the chat is damaged')
    if (tag === 10) ids.push(Buffer.from(root.subarray(at, at + length)).toString('hex'))
    at += length
  }
  return ids
}
