/**
 * The order of semantic versions, for the looser texts that programs give: `1.2` equals `1.2.0`, a leading `v`, build
 * metadata and whatever follows a blank don't count. Use the sign only.
 */
export function compareVersions(a: string, b: string): number {
  const left = parseVersion(a)
  const right = parseVersion(b)
  for (let i = 0; i < Math.max(left.core.length, right.core.length); i++) {
    const difference = (left.core[i] ?? 0) - (right.core[i] ?? 0)
    if (difference) return Math.sign(difference)
  }
  if (left.preRelease.length === 0 || right.preRelease.length === 0) {
    return Math.sign(right.preRelease.length - left.preRelease.length)
  }
  return comparePreReleases(left.preRelease, right.preRelease)
}

function parseVersion(text: string): { core: number[]; preRelease: string[] } {
  const [version = ''] = text.trim().replace(/^v/i, '').split(/[\s+]/, 1)
  const [core = '', ...preRelease] = version.split('-')
  return {
    core: core.split('.').map((part) => Number.parseInt(part, 10) || 0),
    preRelease: preRelease.length > 0 ? preRelease.join('-').split('.') : [],
  }
}

function comparePreReleases(left: string[], right: string[]): number {
  for (const [i, a] of left.entries()) {
    const b = right[i]
    if (b === undefined) return 1
    if (a === b) continue
    const [aIsNumber, bIsNumber] = [a, b].map((part) => /^\d+$/.test(part))
    if (aIsNumber !== bIsNumber) return aIsNumber ? -1 : 1
    const difference = aIsNumber ? Number(a) - Number(b) : a < b ? -1 : 1
    if (difference) return Math.sign(difference)
  }
  return left.length - right.length
}
