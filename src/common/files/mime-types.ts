const types: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.bmp': 'image/bmp',
  '.ico': 'image/x-icon',
  '.avif': 'image/avif',
  '.svg': 'image/svg+xml',
  '.pdf': 'application/pdf',
  '.json': 'application/json',
  '.txt': 'text/plain',
  '.md': 'text/plain',
  '.log': 'text/plain',
  '.csv': 'text/csv',
  '.html': 'text/html',
  '.htm': 'text/html',
  '.xml': 'application/xml',
}

/** A name's extension in small letters and with its dot; empty for a name without one. */
export const extensionOf = (path: string): string => /[^./\\](\.[^./\\]+)$/.exec(path)?.[1]?.toLowerCase() ?? ''

export const mimeTypeOf = (path: string): string => types[extensionOf(path)] ?? 'application/octet-stream'
