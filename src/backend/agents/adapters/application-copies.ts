import { homedir } from 'node:os'
import { join } from 'node:path'
import { claudeCodeApplicationCopies, codexInApplication } from '#backend/agents/launch/discovery/install-folders.ts'

/** Where their makers' desktop applications keep agent programs. None of these places was seen on a real computer. */

export function findClaudeCodeCopies() {
  const { APPDATA: appData } = process.env
  if (process.platform === 'win32' && appData) {
    return claudeCodeApplicationCopies([join(appData, 'Claude')], { program: 'claude.exe', needsMarker: true })
  }
  if (process.platform !== 'darwin') return []
  const root = join(homedir(), 'Library', 'Application Support', 'Claude')
  return claudeCodeApplicationCopies([root], { program: 'claude.app/Contents/MacOS/claude', needsMarker: true })
}

export const findCodexCopies = () =>
  process.platform === 'darwin' ? codexInApplication('Codex').map((path) => ({ path, version: null })) : []
