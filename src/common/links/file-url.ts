export function percentDecode(text: string): string | undefined {
  try {
    return decodeURIComponent(text)
  } catch {
    return undefined
  }
}

/** The local path that a `file:` address names, on any system. A path stays as it is. */
export function fileUrlToPath(text: string): string | undefined {
  if (/^([a-z]:[\\/]|\\\\|\/)/i.test(text)) return text
  const url = /^file:\/\//i.test(text) ? URL.parse(text) : null
  const path = url ? percentDecode(url.pathname) : undefined
  if (!url || path === undefined) return undefined
  if (url.host !== '' && url.host !== 'localhost') return `\\\\${url.host}${path.replaceAll('/', '\\')}`
  return path.replace(/^\/(?=[a-z]:\/)/i, '')
}
