/** A scheme has more than one letter; a single one is a drive. */
const otherScheme = /^(?!file:)[a-z][a-z\d+.-]+:/i

/** The file that a document means by an address in it; nothing for an address elsewhere, or one that says nothing. */
export function resolveLocalAddress(
  documentPath: string,
  address: string,
): { path: string; fragment: string } | undefined {
  if (address === '' || address.startsWith('//') || address.startsWith('#') || otherScheme.test(address))
    return undefined
  const [, named = '', fragment = ''] = /^([^#]*)(#.*)?$/s.exec(address) ?? []
  let name: string
  try {
    name = decodeURIComponent(named.replace(/\?.*$/s, '').replace(/^file:\/\/(?:localhost)?/i, ''))
  } catch {
    return undefined
  }
  if (name === '' || name.includes('\0')) return undefined
  const isWindows = /^[a-z]:[\\/]|^\\\\/i.test(documentPath)
  // `file:///C:/a.png` names a drive after a slash.
  const own = isWindows ? name.replace(/^\/(?=[a-z]:)/i, '') : name
  const isAbsolute = isWindows ? /^(?:[a-z]:[\\/]|[\\/])/i.test(own) : own.startsWith('/')
  const separator = isWindows ? /[\\/]/ : /\//
  const parts = isAbsolute
    ? own.split(separator)
    : [...documentPath.split(separator).slice(0, -1), ...own.split(separator)]
  const kept: string[] = []
  for (const [index, part] of parts.entries()) {
    if (part === '..') {
      if (kept.length > 1) kept.pop()
    } else if (part !== '.' && (part !== '' || index === 0)) kept.push(part)
  }
  return { path: kept.join(isWindows ? '\\' : '/'), fragment }
}
