import { spawn } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { root } from '../setup/packages.js'

export interface ToolResult {
  ok: boolean
  output: string
}

/** Runs an installed package's program on this same Node.js and gathers what it prints. */
export function runTool(name: string, args: string[], env: NodeJS.ProcessEnv = {}): Promise<ToolResult> {
  const folder = join(root, 'node_modules', name)
  const { bin } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')) as { bin: Record<string, string> }
  const file = Object.values(bin)[0] ?? ''
  const child = spawn(process.execPath, [join(folder, file), ...args], {
    cwd: root,
    env: { ...process.env, ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  child.stdout.setEncoding('utf8').on('data', (text: string) => (output += text))
  child.stderr.setEncoding('utf8').on('data', (text: string) => (output += text))
  return new Promise((resolve, reject) => {
    child.on('error', reject)
    child.on('close', (code) => resolve({ ok: code === 0, output: output.trim() }))
  })
}

/** Answers the first path that isn't there: a typing error must not pass for a clean report. */
export function findMissingPath(paths: string[]): string | undefined {
  return paths.find((path) => !existsSync(join(root, path)))
}
