import { fillWorktreeRoot, isWorktreeRootTemplate } from '#common/repositories/root-template.ts'

export interface WorktreeRootPreview {
  /** Worktrees lie beside their repository. */
  beside: boolean
  /** The worktrees of all repositories lie in one folder. */
  oneFolder: boolean
  examplePath: string
  exampleLandsAt: string
  /** False for a path of Windows, of which only that system can tell. */
  valid: boolean
}

/** Where the worktree of an example repository would go; nothing for a template that can't be used. */
export function worktreeRootPreview(template: string): WorktreeRootPreview | undefined {
  const text = template.trim()
  if (!isWorktreeRootTemplate(text)) return undefined
  const isWindows = /^(?:[a-z]:|\\\\)/i.test(text)
  const examplePath = isWindows ? String.raw`C:\projects\my-app` : '/projects/my-app'
  return {
    beside: text.startsWith('<REPOSITORY_PATH>'),
    oneFolder: !text.includes('<'),
    examplePath,
    exampleLandsAt: fillWorktreeRoot(text, examplePath),
    valid: !isWindows,
  }
}
