export interface FileTarget {
  path: string
  line?: number
  column?: number
}

/** URL schemes of editors that open `SCHEME://file/PATH:LINE:COLUMN`. */
export const editorLinkSchemes = [
  'vscode',
  'vscode-insiders',
  'vscodium',
  'cursor',
  'windsurf',
  'zed',
  'idea',
  'subl',
] as const

/** The file that an editor link or a `file:` URL names; null for any other link. */
export function parseFileLinkUrl(text: string): FileTarget | null {
  // Some programs put the name of their computer before the path.
  const direct = /^file:\/\/[^/]*(\/.+)$/i.exec(text)?.[1]
  if (direct !== undefined) {
    const path = decodePath(direct)
    return path ? { path } : null
  }
  const url = URL.parse(text)
  const scheme = url?.protocol.slice(0, -1)
  if (!url || url.host !== 'file' || !editorLinkSchemes.some((each) => each === scheme)) return null
  const decoded = decodePath(url.pathname)
  const [, path = '', line, column] = /^(.*?)(?::(\d+)(?::(\d+))?)?$/s.exec(decoded) ?? []
  if (!path || path === '/') return null
  return { path, ...(line && { line: Number(line) }), ...(column && { column: Number(column) }) }
}

/** Decodes a URL's path; empty when it is malformed. The slash before a drive letter is removed. */
function decodePath(encoded: string): string {
  try {
    return decodeURIComponent(encoded).replace(/^\/(?=[a-z]:)/i, '')
  } catch {
    return ''
  }
}
