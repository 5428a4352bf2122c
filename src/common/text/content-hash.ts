/** The 53-bit hash cyrb53, for telling texts apart. It is no protection against somebody who wants two to collide. */
export function contentHashKey(text: string): { key: string; version: number } {
  let first = 0xdeadbeef
  let second = 0x41c6ce57
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at)
    first = Math.imul(first ^ unit, 0x9e3779b1)
    second = Math.imul(second ^ unit, 0x5f356495)
  }
  first = mix(first, second)
  second = mix(second, first)
  const version = (second & 0x1fffff) * 2 ** 32 + (first >>> 0)
  return { key: `${text.length.toString(36)}-${version.toString(36)}`, version }
}

const mix = (own: number, other: number) =>
  Math.imul(own ^ (own >>> 16), 0x85ebca6b) ^ Math.imul(other ^ (other >>> 13), 0xc2b2ae35)
