/** The worktrees root is a template: `<REPOSITORY_PATH>.worktrees` lies beside each repository. */
export const rootTemplateTokens = ['<REPOSITORY_PATH>', '<REPOSITORY_NAME>'] as const

const anyToken = /<[^<>]*>/g
const absoluteStart = /^(?:\/|~(?:[\\/]|$)|\\\\|[a-z]:[\\/]|<REPOSITORY_PATH>)/i

/**
 * Whether a template is sound: it gives an absolute path, knows its tokens, and has the repository's path nowhere but
 * at its start.
 */
export function isWorktreeRootTemplate(template: string): boolean {
  const text = template.trim()
  const rest = rootTemplateTokens.reduce((left, token) => left.replaceAll(token, ''), text)
  return (
    absoluteStart.test(text) && !/[<>]/.test(rest) && !rest.includes('\0') && !text.includes('<REPOSITORY_PATH>', 1)
  )
}

/** The folder that holds a repository's new worktrees. */
export function fillWorktreeRoot(template: string, repoPath: string): string {
  const name = repoPath.split(/[\\/]/).findLast(Boolean) ?? ''
  const values: Record<string, string> = { '<REPOSITORY_PATH>': repoPath, '<REPOSITORY_NAME>': name }
  return template
    .trim()
    .replace(anyToken, (token) => values[token] ?? '')
    .replace(/(?<=[^\\/])([\\/])[\\/]+/g, '$1')
}
